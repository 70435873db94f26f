/*
 * Ties numeric attribute identifiers to keywords, and attribute values to the words that stand for
 * them. Each row of the attributes table names a keyword and a kind and may add a table of value
 * words, a range and ways to show and to enter it. findAttribute finds a row by identifier with a
 * binary search, so the table must stay sorted, which is checked at compile time. The row's value
 * words then go to findWord, from word to value, or to findShownValue, from value to word. The
 * tables are constant, so lookups share no changing state and need no order of calls.
 */
#include "lib/kxsc/vocabulary/attributes.h"

#include <algorithm>

namespace kx {
namespace {

// ---- Value words ----

constexpr ValueWord appltypeWords[] = {
    {kwAPPLTYPE1, 1},   {kwAPPLTYPE2, 2},   {kwAPPLTYPE4, 4},   {kwAPPLTYPE5, 5},       {kwAPPLTYPE6, 6},
    {kwAPPLTYPE7, 7},   {kwAPPLTYPE8, 8},   {kwAPPLTYPE9, 9},   {kwAPPLTYPE11, 11},     {kwAPPLTYPE22, 22},
    {kwAPPLTYPE25, 25}, {kwAPPLTYPE30, 30}, {kwAPPLTYPE35, 35}, {kwDEF, 11, Use::typed}};
// The word's value, -4, lies outside the range 0 to 65535 that the idCcsid row sets, so it cannot
// collide with a number from that range.
constexpr ValueWord ccsidWords[] = {{kwASPUB, -4}};
// The values are 2 and 4, so 1 and 3 find no word. inputWords has the same two words with the
// values 1 and 2; the tables cannot stand in for each other.
constexpr ValueWord defsoptWords[] = {{kwSHARED, 2}, {kwEXCL, 4}};
// Shared by many attributes, from idDefaultPersistence to 1639, so a change here reaches them all.
// Here no is 0 and yes is 1; yesOrNo has 1 for yes and 2 for no.
constexpr ValueWord noOrYes[] = {{kwNO, 0}, {kwYES, 1}};
// The value -2 lies below the range 0 to 9 of idDefaultPriority, which keeps the word apart from
// the priorities given as numbers.
constexpr ValueWord defprtyWords[] = {{kwASPARENT, -2}};
// Belongs to attribute 7. Attribute 1084 has the same keyword, kwDEFTYPE, but takes its words from
// clusterDefinitionWords, so the identifier and not the keyword decides which table applies.
constexpr ValueWord deftypeWords[] = {{kwPREDEFINED, 1}, {kwPERMDYN, 2}, {kwTEMPDYN, 3}};
// Words of a flag: the attribute's keyword, kwHARDENBO, is itself the word for 1, and the second
// word is its negation. The other flag tables with two words also hold the keyword as one of their
// words.
constexpr ValueWord hardenboWords[] = {{kwHARDENBO, 1}, {kwNOHARDENBO, 0}};
// Here 0 means enabled, the reverse of disabledOrEnabled. It suits idInhibitGet and idInhibitPut,
// where 1 inhibits, and attribute 254 uses it too. Swapping the two tables would turn the shown
// state around.
constexpr ValueWord enabledOrDisabled[] = {{kwENABLED, 0}, {kwDISABLED, 1}};
// Used for idUsage only; the 0 row gives the normal case a word too, so both values can be shown.
constexpr ValueWord usageWords[] = {{kwNORMAL, 0}, {kwXMITQ, 1}};
// Attribute 16 takes one of these two; the word for 0 is kwPRIORITY, so a zero is a real choice
// and not an absent value.
constexpr ValueWord msgdlvsqWords[] = {{kwPRIORITY, 0}, {kwFIFO, 1}};
// kwALL is marked as restricting, so findWord finds it with 1001 but findShownValue(1001) returns
// null. The numbers 4 and 5 have no row either. clusqtWords numbers some of the same words
// differently.
constexpr ValueWord queueTypeWords[] = {{kwQLOCAL, 1},  {kwQMODEL, 2},   {kwQALIAS, 3},
                                        {kwQREMOTE, 6}, {kwQCLUSTER, 7}, {kwALL, 1001, Use::restricting}};
// A flag like hardenboWords, for attribute 23, whose keyword kwSHARE is the word for 1.
constexpr ValueWord shareWords[] = {{kwSHARE, 1}, {kwNOSHARE, 0}};
// The flag of attribute 24; its keyword kwTRIGGER is the word for 1, and kwNOTRIGGER has 0.
constexpr ValueWord triggerWords[] = {{kwTRIGGER, 1}, {kwNOTRIGGER, 0}};
// For attribute 28. The values run from 0 to 3 without a gap, and kwNONE is the word for 0, so a
// zero has a word of its own.
constexpr ValueWord trigtypeWords[] = {{kwNONE, 0}, {kwFIRST, 1}, {kwEVERY, 2}, {kwDEPTH, 3}};
// The flag of attribute 30, with its keyword kwSYNCPT for 1 and kwNOSYNCPT for 0.
constexpr ValueWord syncptWords[] = {{kwSYNCPT, 1}, {kwNOSYNCPT, 0}};
// Each word carries its value in its name, which makes a wrong pairing easy to spot. The numbers
// have gaps: 2 and 5 to 10, for example, find no word.
constexpr ValueWord platformWords[] = {{kwPLATFORM1, 1},   {kwPLATFORM3, 3},   {kwPLATFORM4, 4},
                                       {kwPLATFORM11, 11}, {kwPLATFORM12, 12}, {kwPLATFORM13, 13},
                                       {kwPLATFORM28, 28}};
// Only 0 has a word here. The attribute, 39, is a number, and for a value such as 60
// findShownValue returns null.
constexpr ValueWord expryintWords[] = {{kwOFF, 0}};
// The usual order, 0 for disabled, shared by the event switches from attribute 42 on and by others
// such as 248 and 249. An attribute where 0 means enabled needs enabledOrDisabled instead.
constexpr ValueWord disabledOrEnabled[] = {{kwDISABLED, 0}, {kwENABLED, 1}};
// For attribute 45. Attribute 1306 has the same keyword, kwSCOPE, with the words of
// clearScopeWords, so 1 is kwQMGR in one and kwLOCAL in the other.
constexpr ValueWord scopeWords[] = {{kwQMGR, 1}, {kwCELL, 2}};
// Three states rather than a switch, which is why attribute 46 does not share disabledOrEnabled
// with 42 to 44.
constexpr ValueWord qsvcievWords[] = {{kwNONE, 0}, {kwHIGH, 1}, {kwOK, 2}};
// There is no row for 3, so findShownValue(3) returns null; the values after it must keep their
// numbers and not close the gap.
constexpr ValueWord indxtypeWords[] = {
    {kwNONE, 0}, {kwMSGID, 1}, {kwCORRELID, 2}, {kwMSGTOKEN, 4}, {kwGROUPID, 5}};
// The numbering differs from queueTypeWords: kwQALIAS is 2 here and 3 there, kwQREMOTE is 3 here
// and 6 there. Attribute 59 must therefore keep its own table.
constexpr ValueWord clusqtWords[] = {{kwQLOCAL, 1}, {kwQALIAS, 2}, {kwQREMOTE, 3}, {kwQMGR, 4}};
// For attribute 61, with 0 for kwOPEN. The similar open options in openoptsWords are separate
// bits, 16384 and 32768, and not these values.
constexpr ValueWord defbindWords[] = {{kwOPEN, 0}, {kwNOTFIXED, 1}, {kwGROUP, 2}};
// kwQMGR is 0 here; in other tables the same word has values such as -3, 4 or 5, so a word has a
// value only together with its table.
constexpr ValueWord qsgdispWords[] = {{kwQMGR, 0}, {kwCOPY, 1}, {kwSHARED, 2}, {kwGROUP, 3}};
// Numbered from 1, so 0 finds no word. kwDEF and kwCTX have the same values in putautWords, but
// the words for 3 differ.
constexpr ValueWord igqautWords[] = {{kwDEF, 1}, {kwCTX, 2}, {kwONLYIGQ, 3}, {kwALTIGQ, 4}};
// kwALL has 0 and only restricts, so findShownValue(0) returns null while findWord(kwALL) gives
// the row with 0. The four types that can be shown run from 1 to 4.
constexpr ValueWord authtypeWords[] = {
    {kwCRLLDAP, 1}, {kwOCSP, 2}, {kwIDPWOS, 3}, {kwIDPWLDAP, 4}, {kwALL, 0, Use::restricting}};
// Shared by attributes 68 and 192. Both also ask for Shown::signedNumber, as the value behind the
// word is negative.
constexpr ValueWord noLimit[] = {{kwNOLIMIT, -1}};
// For attribute 72. The number 3 has no row, so kwAUTHINFO must stay at 4.
constexpr ValueWord nltypeWords[] = {{kwNONE, 0}, {kwQUEUE, 1}, {kwCLUSTER, 2}, {kwAUTHINFO, 4}};
// Adds a third state to disabledOrEnabled, and 73 and 232 share it. The first two rows agree with
// that table, so just 2 sets these attributes apart.
constexpr ValueWord chlevWords[] = {{kwDISABLED, 0}, {kwENABLED, 1}, {kwEXCEPTION, 2}};
// For attribute 77: 0 uses the name and 1 ignores it, so the words are not a yes and no in the
// order of noOrYes.
constexpr ValueWord sqqmnameWords[] = {{kwUSE, 0}, {kwIGNORE, 1}};
// The two values are 0 and 10; numbers between them, such as 1, find no word. npmspeedWords has
// kwNORMAL too, but with 1.
constexpr ValueWord npmclassWords[] = {{kwNORMAL, 0}, {kwHIGH, 10}};
// Values 0 and 1, not the protocol numbers 4 and 6 that the words contain.
constexpr ValueWord ipaddrvWords[] = {{kwIPV4, 0}, {kwIPV6, 1}};
// kwQMGR has the negative value -3, as it has in monaclsWords and statqWords, which leaves 0 and
// up for the attribute's own choices.
constexpr ValueWord clwluseqWords[] = {{kwQMGR, -3}, {kwLOCAL, 0}, {kwANY, 1}};
// Begins like disabledOrEnabled, but its third word has 3 and not 2, so 2 finds no word.
constexpr ValueWord cmdevWords[] = {{kwDISABLED, 0}, {kwENABLED, 1}, {kwNODISPLAY, 3}};
// Values that look like bits but are compared whole: findShownValue(6) returns null and does not
// combine kwQMNAME with kwNETADDR. kwALL has its own value, 1.
constexpr ValueWord adoptchkWords[] = {{kwNONE, 0}, {kwALL, 1}, {kwQMNAME, 2}, {kwNETADDR, 4}};
// Looks like noOrYes, but the word for 1 is kwALL, so attribute 103 cannot share that table.
constexpr ValueWord adoptmcaWords[] = {{kwNO, 0}, {kwALL, 1}};
// For attribute 112, which tells how attribute 111, kwRCVTIME, is to be taken; the three values
// run from 0 to 2.
constexpr ValueWord rcvttypeWords[] = {{kwMULTIPLY, 0}, {kwADD, 1}, {kwEQUAL, 2}};
// For attribute 116, with 0 for kwSINGLE; the words differ only in their ending, so they are easy
// to swap.
constexpr ValueWord tcpstackWords[] = {{kwSINGLE, 0}, {kwMULTIPLE, 1}};
// Shared by attributes 119 and 120. It matches controlWords except that 1 has no row here, so
// findShownValue(1) returns null for these two.
constexpr ValueWord schinitWords[] = {{kwQMGR, 0}, {kwMANUAL, 2}};
// The word for 0 is kwCOMMAND, so a zero shows as a type and not as a missing value.
constexpr ValueWord servtypeWords[] = {{kwCOMMAND, 0}, {kwSERVER, 1}};
// The row for -1 can be shown but is not marked for typing: findShownValue(-1) returns kwNONE.
// idChannelMonitoring, 123 and idChannelStatistics share the table; monaclsWords is the same
// without that row.
constexpr ValueWord monchlWords[] = {{kwQMGR, -3}, {kwNONE, -1, Use::shown}, {kwOFF, 0},
                                     {kwLOW, 17},  {kwMEDIUM, 33},           {kwHIGH, 65}};
// For attributes 124 and 130. Unlike monchlWords it has no word for -1, so that value finds
// nothing here. A new level belongs in both tables if it applies to both groups.
constexpr ValueWord monaclsWords[] = {{kwQMGR, -3}, {kwOFF, 0}, {kwLOW, 17}, {kwMEDIUM, 33}, {kwHIGH, 65}};
// Shared by 127, 133 and 240. The values are those of disabledOrEnabled, but these attributes are
// spelled with on and off.
constexpr ValueWord offOrOn[] = {{kwOFF, 0}, {kwON, 1}};
// For 128 and 134. Here kwNONE carries no special use, in contrast to the row for -1 in
// monchlWords, which is marked as shown.
constexpr ValueWord statqWords[] = {{kwQMGR, -3}, {kwNONE, -1}, {kwOFF, 0}, {kwON, 1}};
// Attributes 137 and 138 share these words, so a row added for one is at once accepted and shown
// for the other.
constexpr ValueWord routerecWords[] = {{kwDISABLED, 0}, {kwQUEUE, 1}, {kwMSG, 2}};
// Shared by idServiceControl and idListenerControl. schinitWords has the same words for 0 and 2
// but lacks kwSTARTONLY.
constexpr ValueWord controlWords[] = {{kwQMGR, 0}, {kwSTARTONLY, 1}, {kwMANUAL, 2}};
// Upper case is 0, so it is the case that a zeroed field shows for attribute 141.
constexpr ValueWord scycaseWords[] = {{kwUPPER, 0}, {kwMIXED, 1}};
// As kwASPARENT takes 0, yes and no move to 1 and 2. usedlqWords has those two the other way
// round, so the tables must not be merged.
constexpr ValueWord dursubWords[] = {{kwASPARENT, 0}, {kwYES, 1}, {kwNO, 2}};
// Here enabled is 1 and disabled is 2, the opposite of pubWords, although both start with
// kwASPARENT at 0. kwONLY exists for attribute 176 alone.
constexpr ValueWord mcastWords[] = {{kwASPARENT, 0}, {kwENABLED, 1}, {kwDISABLED, 2}, {kwONLY, 3}};
// For attributes 181 and 182, with disabled 1 and enabled 2. Taking mcastWords by mistake would
// show each of the two states as the other.
constexpr ValueWord pubWords[] = {{kwASPARENT, 0}, {kwDISABLED, 1}, {kwENABLED, 2}};
// kwASPARENT takes 0, which leaves 1 and 2 for the two real choices of attribute 184.
constexpr ValueWord defprespWords[] = {{kwASPARENT, 0}, {kwSYNC, 1}, {kwASYNC, 2}};
// The parent's setting is -1 here and not 0, so no and yes keep the values 0 and 1 of noOrYes.
// idDefaultPersistence, which has the same keyword, uses that shorter table.
constexpr ValueWord defpsistWords[] = {{kwASPARENT, -1}, {kwNO, 0}, {kwYES, 1}};
// The middle value, 1, is kwCOMPAT, so enabled is 2 here, and not 1 as in disabledOrEnabled.
constexpr ValueWord psmodeWords[] = {{kwDISABLED, 0}, {kwCOMPAT, 1}, {kwENABLED, 2}};
// Extends noOrYes by 2 for disabled. Attribute 189 has the related readaWords, which has no row
// for 2.
constexpr ValueWord defreadaWords[] = {{kwNO, 0}, {kwYES, 1}, {kwDISABLED, 2}};
// The value 2 finds no word, and kwINHIBITED has 3. The first two rows agree with defreadaWords,
// the later ones do not.
constexpr ValueWord readaWords[] = {{kwNO, 0}, {kwYES, 1}, {kwINHIBITED, 3}, {kwBACKLOG, 4}};
// For idPropertyControl. kwCOMPAT is 0 here but 1 in psmodeWords and pspropWords, and -2 in
// mcpropWords.
constexpr ValueWord propctlWords[] = {{kwCOMPAT, 0}, {kwNONE, 1}, {kwALL, 2}, {kwFORCE, 3}, {kwV6COMPAT, 4}};
// kwQUEUE and kwTOPIC have the values they have in objtypeWords, 1 and 8. kwALL is 1001, as in
// queueTypeWords, and again only restricts, so it finds a value when typed but no word when shown.
constexpr ValueWord targtypeWords[] = {{kwQUEUE, 1}, {kwTOPIC, 8}, {kwALL, 1001, Use::restricting}};
// Shared by 195 and 196, so both kinds of delivery offer the same choices, with 0 for the parent's
// setting.
constexpr ValueWord pmsgdlvWords[] = {{kwASPARENT, 0}, {kwALL, 1}, {kwALLDUR, 2}, {kwALLAVAIL, 3}};
// Has no row for 0, so findShownValue(0) returns null for attribute 199.
constexpr ValueWord proxysubWords[] = {{kwFORCE, 1}, {kwFIRSTUSE, 2}};
// The two words have the values they have in psnpresWords, 2 and 3, hence the start at 2; 0 and 1
// find nothing here.
constexpr ValueWord psnpmsgWords[] = {{kwDISCARD, 2}, {kwKEEP, 3}};
// The wider form of psnpmsgWords: 0 and 1 are added in front, while 2 and 3 stay the same in both.
constexpr ValueWord psnpresWords[] = {{kwNORMAL, 0}, {kwSAFE, 1}, {kwDISCARD, 2}, {kwKEEP, 3}};
// Yes is 0 in this table, the reverse of what noOrYes would give, so a zero shows as kwYES for
// attribute 207.
constexpr ValueWord pssyncptWords[] = {{kwYES, 0}, {kwIFPER, 1}};
// kwALL follows the two real types at 2 but only restricts: findShownValue(2) returns null, while
// findWord(kwALL) still finds the row.
constexpr ValueWord topicTypeWords[] = {{kwLOCAL, 0}, {kwCLUSTER, 1}, {kwALL, 2, Use::restricting}};
// For attribute 216; the values start at 1, so a zero finds no word.
constexpr ValueWord wildcardWords[] = {{kwBLOCK, 1}, {kwPASSTHRU, 2}};
// For 218 and 219. Attribute 1275 is also spelled kwSUBSCOPE but uses subscriptionScopeWords,
// where kwQMGR is 1 and kwALL is 2 instead of 4 and 0.
constexpr ValueWord subscopeWords[] = {{kwALL, 0}, {kwASPARENT, 1}, {kwQMGR, 4}};
// A single type so far as this table goes: any value other than 1 finds no word.
constexpr ValueWord commInfoTypeWords[] = {{kwMULTICAST, 1}};
// No is 1 and yes is 2, against 1 for yes and 2 for no in dursubWords, although both put the
// parent's setting at 0.
constexpr ValueWord usedlqWords[] = {{kwASPARENT, 0}, {kwNO, 1}, {kwYES, 2}};
// A flag whose second word is not spelled as a negation: kwENFORCE stands for 0, and the keyword
// kwTOLERATE for 1.
constexpr ValueWord tolerateWords[] = {{kwTOLERATE, 1}, {kwENFORCE, 0}};
// There is no row for 3, so findShownValue(3) returns null. The later algorithms keep 4 to 6.
constexpr ValueWord signalgWords[] = {{kwNONE, 0},   {kwMD5, 1},    {kwSHA1, 2},
                                      {kwSHA256, 4}, {kwSHA384, 5}, {kwSHA512, 6}};
// Numbered on its own, without a gap from 0 to 5. The values do not line up with signalgWords,
// though both give 0 to kwNONE.
constexpr ValueWord encalgWords[] = {{kwNONE, 0}, {kwRC2, 1},    {kwDES, 2},
                                     {kw3DES, 3}, {kwAES128, 4}, {kwAES256, 5}};
// kwTOLERATE is 1 here as it is in tolerateWords, but its counterpart for 0 is kwTERMINATE and not
// kwENFORCE.
constexpr ValueWord cfconlosWords[] = {{kwTERMINATE, 0}, {kwTOLERATE, 1}};
// Used for a list of words, so each item is looked up on its own. kwNONE is 1 and not 0, and the
// strengths follow at 2 and 4, so 0 and 3 find nothing.
constexpr ValueWord suitebWords[] = {{kwNONE, 1}, {kw128_BIT, 2}, {kw192_BIT, 4}};
// For attribute 250, with the word for 0 being kwSCTQ.
constexpr ValueWord defclxqWords[] = {{kwSCTQ, 0}, {kwCHANNEL, 1}};
// The first two rows agree with disabledOrEnabled; the third, kwEXPIRED at 2, is why attribute 251
// has its own table.
constexpr ValueWord splcapWords[] = {{kwDISABLED, 0}, {kwENABLED, 1}, {kwEXPIRED, 2}};
// kwANY is 0 in this table; clwluseqWords and varuserWords give the same word 1 and 2.
constexpr ValueWord certvpolWords[] = {{kwANY, 0}, {kwRFC5280, 1}};
// Gives -1 a word for an attribute that is otherwise a plain number. 0 has no row, so a count of
// zero is not taken for kwNONE.
constexpr ValueWord tpcountWords[] = {{kwNONE, -1}};
// kwNONE comes last, with 2, whereas in many other tables it is 0; here 0 is kwDIRECT.
constexpr ValueWord clrouteWords[] = {{kwDIRECT, 0}, {kwTOPICHOST, 1}, {kwNONE, 2}};
// The state 0 is kwACTIVE, which has 1 in hstateWords and uowstateWords, 3 in pubSubStatusWords
// and 6 in astateWords.
constexpr ValueWord clstateWords[] = {{kwACTIVE, 0}, {kwPENDING, 1}, {kwINVALID, 2}, {kwERROR, 3}};
// kwOPTIONAL is 0 and kwNONE is 1, so a zero does not mean that nothing is checked.
constexpr ValueWord chckloclWords[] = {{kwOPTIONAL, 0}, {kwNONE, 1}, {kwREQDADM, 2}, {kwREQUIRED, 3}};
// The rows of chckloclWords with kwASQMGR added at 4. The word suits idCheckClientBinding only;
// keeping two tables leaves it unknown to idCheckLocalBinding.
constexpr ValueWord chckclntWords[] = {
    {kwOPTIONAL, 0}, {kwNONE, 1}, {kwREQDADM, 2}, {kwREQUIRED, 3}, {kwASQMGR, 4}};
// Extends noOrYes by kwANON at 2, which that table could not take without offering it to its many
// other attributes.
constexpr ValueWord seccommWords[] = {{kwNO, 0}, {kwYES, 1}, {kwANON, 2}};
// For attribute 262, where 0 is kwRESOLVED.
constexpr ValueWord distypeWords[] = {{kwRESOLVED, 0}, {kwDEFINED, 1}};
// kwOS is 0 here and in authenmdWords, but 1 is kwSEARCHGRP in this table and kwPAM in that one.
constexpr ValueWord authormdWords[] = {{kwOS, 0}, {kwSEARCHGRP, 1}, {kwSEARCHUSR, 2}};
// For idAuthenticationMethod; it shares only its first row with authormdWords, so each method
// keeps its own table.
constexpr ValueWord authenmdWords[] = {{kwOS, 0}, {kwPAM, 1}};
// Words for -1 and 0 in a numeric attribute. A count of 1 or more finds no row, so the word
// replaces just the two special cases.
constexpr ValueWord keyreuseWords[] = {{kwUNLIMITED, -1}, {kwDISABLED, 0}};
// A flag with one word, equal to its keyword; there is no word for 0.
constexpr ValueWord forceWords[] = {{kwFORCE, 1}};
// The words of idReplace, with the keyword for 1 and its negation for 0. actionWords uses
// kwREPLACE too, but as a type with the value 6.
constexpr ValueWord replaceWords[] = {{kwREPLACE, 1}, {kwNOREPLACE, 0}};
// Built like replaceWords, for idPurge.
constexpr ValueWord purgeWords[] = {{kwPURGE, 1}, {kwNOPURGE, 0}};
// The numbers have gaps, so 4 and 10 find no word. kwSCRATCHPAD is marked as shown, which means
// that findShownValue(512) returns it although it is not meant for typing.
constexpr ValueWord objtypeWords[] = {{kwQUEUE, 1},
                                      {kwNAMELIST, 2},
                                      {kwPROCESS, 3},
                                      {kwQMGR, 5},
                                      {kwCHANNEL, 6},
                                      {kwAUTHINFO, 7},
                                      {kwTOPIC, 8},
                                      {kwCOMMINFO, 9},
                                      {kwLISTENER, 11},
                                      {kwSERVICE, 12},
                                      {kwSCRATCHPAD, 512, Use::shown},
                                      {kwCLNTCONN, 1014},
                                      {kwRQMNAME, 1017}};
// The nonzero values are single bits, so options can be combined: 17 is kwKXOO_INPUT_AS_Q_DEF with
// kwKXOO_OUTPUT. findShownValue compares whole values and returns null for 17, so a sum has to be
// taken apart first. kwKXOO_BIND_AS_Q_DEF is 0 and can never be found by testing a bit.
constexpr ValueWord openoptsWords[] = {{kwKXOO_INPUT_AS_Q_DEF, 1},
                                       {kwKXOO_INPUT_SHARED, 2},
                                       {kwKXOO_INPUT_EXCLUSIVE, 4},
                                       {kwKXOO_BROWSE, 8},
                                       {kwKXOO_OUTPUT, 16},
                                       {kwKXOO_INQUIRE, 32},
                                       {kwKXOO_SET, 64},
                                       {kwKXOO_BIND_ON_OPEN, 16384},
                                       {kwKXOO_BIND_NOT_FIXED, 32768},
                                       {kwKXOO_BIND_AS_Q_DEF, 0},
                                       {kwKXOO_SAVE_ALL_CONTEXT, 128},
                                       {kwKXOO_PASS_IDENTITY_CONTEXT, 256},
                                       {kwKXOO_PASS_ALL_CONTEXT, 512},
                                       {kwKXOO_SET_IDENTITY_CONTEXT, 1024},
                                       {kwKXOO_SET_ALL_CONTEXT, 2048},
                                       {kwKXOO_ALTERNATE_USER_AUTHORITY, 4096},
                                       {kwKXOO_FAIL_IF_QUIESCING, 8192},
                                       {kwKXOO_RESOLVE_NAMES, 65536},
                                       {kwKXOO_RESOLVE_LOCAL_Q, 262144},
                                       {kwKXOO_NO_READ_AHEAD, 524288},
                                       {kwKXOO_READ_AHEAD, 1048576}};
// Numbered from 1, with kwALL as an ordinary row rather than a restricting one, so it can be both
// found and shown.
constexpr ValueWord opentypeWords[] = {{kwALL, 1}, {kwINPUT, 2}, {kwOUTPUT, 3}};
// Lets an asterisk stand for 0 in a thread number; other numbers have no word.
constexpr ValueWord tidWords[] = {{kwAsterisk, 0}};
// Used by idUncommittedMessages and idResetSequence, both numbers: 0 has the word kwNO, while a
// count such as 5 finds no row.
constexpr ValueWord uncomWords[] = {{kwNO, 0}};
// For attribute 1028. Other status tables order these two words differently, so active is 1 only
// here and in uowstateWords.
constexpr ValueWord hstateWords[] = {{kwINACTIVE, 0}, {kwACTIVE, 1}};
// For attribute 1078, one of several whose keyword is kwTYPE. Only the identifier tells which set
// of types applies.
constexpr ValueWord refreshTypeWords[] = {{kwCONFIGEV, 1}, {kwEXPIRY, 2}, {kwEARLY, 3}, {kwPROXYSUB, 4}};
// For attribute 1084, which has the keyword of attribute 7 but quite different words. Numbered
// from 1, so 0 finds none.
constexpr ValueWord clusterDefinitionWords[] = {
    {kwCLUSSDR, 1}, {kwCLUSSDRA, 2}, {kwCLUSRCVR, 3}, {kwCLUSSDRB, 4}};
// For attribute 1085, where 0 is the normal case and 1 has kwREPOS.
constexpr ValueWord qmtypeWords[] = {{kwNORMAL, 0}, {kwREPOS, 1}};
// The keyword of idAction is kwTYPE, not kwACTION; the latter belongs to idInDoubtAction and its
// own two words. kwADD is 5 here and 1 in rcvttypeWords.
constexpr ValueWord actionWords[] = {{kwFORCEREMOVE, 1}, {kwADVANCELOG, 2}, {kwSTATISTICS, 3},
                                     {kwPUBSUB, 4},      {kwADD, 5},        {kwREPLACE, 6},
                                     {kwREMOVE, 7},      {kwREMOVEALL, 8}};
// Shared is 1 and exclusive is 2, where defsoptWords has 2 and 4 for the same words. The value 0
// says that there is no input.
constexpr ValueWord inputWords[] = {{kwNO, 0}, {kwSHARED, 1}, {kwEXCL, 2}};
// The values are 1104 and 1105, not small numbers, so a type cannot be given by its position in
// the table.
constexpr ValueWord queueStatusTypeWords[] = {{kwHANDLE, 1104}, {kwQUEUE, 1105}};
// Single bits apart from kwKXCNO_STANDARD_BINDING, which is 0: 33 is kwKXCNO_HANDLE_SHARE_NONE
// with kwKXCNO_FASTPATH_BINDING. The rows are not in order of value, which does no harm, as the
// lookups go through the table from the front.
constexpr ValueWord connoptsWords[] = {
    {kwKXCNO_HANDLE_SHARE_BLOCK, 64},    {kwKXCNO_HANDLE_SHARE_NO_BLOCK, 128},
    {kwKXCNO_HANDLE_SHARE_NONE, 32},     {kwKXCNO_SHARED_BINDING, 256},
    {kwKXCNO_STANDARD_BINDING, 0},       {kwKXCNO_ISOLATED_BINDING, 512},
    {kwKXCNO_FASTPATH_BINDING, 1},       {kwKXCNO_SERIALIZE_CONN_TAG_Q_MGR, 2},
    {kwKXCNO_SERIALIZE_CONN_TAG_QSG, 4}, {kwKXCNO_RESTRICT_CONN_TAG_Q_MGR, 8},
    {kwKXCNO_RESTRICT_CONN_TAG_QSG, 16}, {kwKXCNO_RECONNECT, 16777216},
    {kwKXCNO_RECONNECT_Q_MGR, 67108864}};
// The asterisk has the value 1113 here, against 0 in tidWords. The one attribute with these words
// is shown in a line of its own.
constexpr ValueWord connectionInfoTypeWords[] = {{kwCONN, 1111}, {kwHANDLE, 1112}, {kwAsterisk, 1113}};
// Shared by the list in responses, 1115, and by idAuthoritiesToAdd and idAuthoritiesToRemove. The
// three negative rows are for typing only: findWord(kwALL) gives -1, but findShownValue(-1)
// returns null. A new authority added here is known to all three attributes.
constexpr ValueWord authlistWords[] = {{kwNONE, 0},
                                       {kwALTUSR, 1},
                                       {kwBROWSE, 2},
                                       {kwCHG, 3},
                                       {kwCLR, 4},
                                       {kwCONNECT, 5},
                                       {kwCRT, 6},
                                       {kwDLT, 7},
                                       {kwDSP, 8},
                                       {kwGET, 9},
                                       {kwINQ, 10},
                                       {kwPUT, 11},
                                       {kwPASSALL, 12},
                                       {kwPASSID, 13},
                                       {kwSET, 14},
                                       {kwSETALL, 15},
                                       {kwSETID, 16},
                                       {kwCTRL, 17},
                                       {kwCTRLX, 18},
                                       {kwPUB, 19},
                                       {kwSUB, 20},
                                       {kwRESUME, 21},
                                       {kwSYSTEM, 22},
                                       {kwALL, -1, Use::typed},
                                       {kwALLADM, -2, Use::typed},
                                       {kwALLKXI, -3, Use::typed}};
// For attribute 1118; the last row, kwUNKNOWN at 3, gives a word to an entity whose type is not
// known.
constexpr ValueWord enttypeWords[] = {{kwNONE, 0}, {kwPRINCIPAL, 1}, {kwGROUP, 2}, {kwUNKNOWN, 3}};
// Prepared follows active, and 0 says that there is no unit of work to speak of.
constexpr ValueWord uowstateWords[] = {{kwNONE, 0}, {kwACTIVE, 1}, {kwPREPARED, 2}};
// The two values are 0 and 4, so 1 to 3 find no word.
constexpr ValueWord urtypeWords[] = {{kwQMGR, 0}, {kwXA, 4}};
// The values start at 1, and kwRUNNING is 2 as in chinitWords, but 3 is kwQUIESCING here and
// kwSTOPPING there.
constexpr ValueWord queueManagerStatusWords[] = {
    {kwSTARTING, 1}, {kwRUNNING, 2}, {kwQUIESCING, 3}, {kwSTANDBY, 4}};
// Lets -1 show as a blank for attributes 1227 and 1290. Both are signed numbers, so without this
// row the value would have no word and stay a number.
constexpr ValueWord blankForNone[] = {{kwBlank, -1}};
// Single bits that can be combined, such as 18 for kwENTITY_SET with kwNAME_EXPLICIT. Unlike the
// other two option tables it has no row for 0, so a value without options finds no word.
constexpr ValueWord authoptsWords[] = {
    {kwCUMULATIVE, 256},      {kwENTITY_EXPLICIT, 1}, {kwENTITY_SET, 2},    {kwNAME_ALL_MATCHING, 32},
    {kwNAME_AS_WILDCARD, 64}, {kwNAME_EXPLICIT, 16},  {kwEXCLUDE_TEMP, 512}};
// Shared by 1232, 1233, idServiceStatus and idListenerStatus. A state added for one of them
// becomes known to the others too.
constexpr ValueWord chinitWords[] = {{kwSTOPPED, 0}, {kwSTARTING, 1}, {kwRUNNING, 2}, {kwSTOPPING, 3}};
// The numbers behind the words are decimal: 273 is 0x111, 546 is 0x222, 785 is 0x311 and 1041 is
// 0x411, which is easier to see in the hexadecimal form that attribute 1243 asks for. kwASPUB is
// -1, but -4 in ccsidWords and -3 in pubprtyWords.
constexpr ValueWord encodingWords[] = {
    {kwASPUB, -1}, {kwENCODING273, 273}, {kwENCODING546, 546}, {kwENCODING785, 785}, {kwENCODING1041, 1041}};
// Gives a word to -1 only; unlike keyreuseWords it has none for 0.
constexpr ValueWord expiryWords[] = {{kwUNLIMITED, -1}};
// For attribute 1271. kwNONE and kwCOMPAT are 0 and 1, the reverse of propctlWords.
constexpr ValueWord pspropWords[] = {{kwNONE, 0}, {kwCOMPAT, 1}, {kwRFH2, 2}, {kwMSGPROP, 3}};
// Numbered from 1. kwPROVIDED is also the keyword of attribute 1911, a use that has nothing to do
// with the value 2 here.
constexpr ValueWord destclasWords[] = {{kwMANAGED, 1}, {kwPROVIDED, 2}};
// kwALL only restricts, at -1, so a durable value is shown as yes or no. Yes is 1 and no is 2, as
// in yesOrNo, which lacks that third row.
constexpr ValueWord durableWords[] = {{kwYES, 1}, {kwNO, 2}, {kwALL, -1, Use::restricting}};
// For attribute 1275. The numbers differ from subscopeWords, which 218 uses under the same
// keyword, so 1 means kwQMGR here and kwASPARENT there.
constexpr ValueWord subscriptionScopeWords[] = {{kwQMGR, 1}, {kwALL, 2}};
// For attribute 1277; kwFIXED is 1, and 0 finds no word.
constexpr ValueWord varuserWords[] = {{kwFIXED, 1}, {kwANY, 2}};
// Numbered 1 and 2, so it cannot replace noOrYes: a 0 finds no word here, and a 2 finds none
// there. Only attribute 1280 uses it.
constexpr ValueWord yesOrNo[] = {{kwYES, 1}, {kwNO, 2}};
// Two negative values, -1 and -3, with -2 left without a word. Priorities from 0 up find no row
// and remain numbers.
constexpr ValueWord pubprtyWords[] = {{kwASQDEF, -1}, {kwASPUB, -3}};
// For attribute 1288; both words start from 1, and kwTOPIC is 2 here but 8 in the object types.
constexpr ValueWord wschemaWords[] = {{kwCHAR, 1}, {kwTOPIC, 2}};
// Both negative rows only restrict. findWord(kwUSER) gives -2, for instance, whereas
// findShownValue(-2) returns null, so a subscription is shown with one of the types 1 to 3.
constexpr ValueWord subtypeWords[] = {
    {kwAPI, 1}, {kwADMIN, 2}, {kwPROXY, 3}, {kwALL, -1, Use::restricting}, {kwUSER, -2, Use::restricting}};
// Goes with idTopicStatusType, which has the same keyword as attribute 1280; that one takes yes or
// no from yesOrNo.
constexpr ValueWord reqonlyWords[] = {{kwTOPIC, 1295}, {kwSUB, 1296}, {kwPUB, 1297}};
// One word only, for idClearType; other values find no row.
constexpr ValueWord clearTypeWords[] = {{kwRETAINED, 1}};
// The words of attribute 1306. kwLOCAL is 1 here, but 0 in topicTypeWords and clwluseqWords.
constexpr ValueWord clearScopeWords[] = {{kwLOCAL, 1}, {kwGLOBAL, 2}};
// Active is 6 and inactive is 7, at the end of the table, so 0 and 1 do not mean what they mean in
// hstateWords.
constexpr ValueWord astateWords[] = {{kwNONE, 0},      {kwSTARTED, 1},  {kwSTARTWAIT, 2}, {kwSTOPPED, 3},
                                     {kwSUSPENDED, 4}, {kwSUSPTEMP, 5}, {kwACTIVE, 6},    {kwINACTIVE, 7}};
// Stopping comes before active, at 2 and 3, so the order of chinitWords cannot be assumed: 2 is
// kwRUNNING there.
constexpr ValueWord pubSubStatusWords[] = {{kwINACTIVE, 0}, {kwSTARTING, 1}, {kwSTOPPING, 2}, {kwACTIVE, 3},
                                           {kwCOMPAT, 4},   {kwERROR, 5},    {kwREFUSED, 6}};
// kwALL is an ordinary row with 0, so findWord finds it as it finds the others, and it is not
// marked as restricting.
constexpr ValueWord pubSubTypeWords[] = {{kwALL, 0}, {kwLOCAL, 1}, {kwPARENT, 2}, {kwCHILD, 3}};
// Selector types of attribute 1321, with kwNONE for 0.
constexpr ValueWord seltypeWords[] = {{kwNONE, 0}, {kwSTANDARD, 1}, {kwEXTENDED, 2}};
// The word for 0 is the refusal, kwNOPERMIT, so a zeroed value does not permit a standby.
constexpr ValueWord standbyWords[] = {{kwNOPERMIT, 0}, {kwPERMIT, 1}};
// Like pubSubTypeWords it has an ordinary kwALL at 0, where queueTypeWords and chltypeWords have a
// restricting one. The types that name a rule run from 1 to 6.
constexpr ValueWord channelAuthTypeWords[] = {{kwALL, 0},        {kwBLOCKUSER, 1},  {kwBLOCKADDR, 2},
                                              {kwSSLPEERMAP, 3}, {kwADDRESSMAP, 4}, {kwUSERMAP, 5},
                                              {kwQMGRMAP, 6}};
// For attribute 1409; a failed connection has its own value, 2, and is not shown as inactive.
constexpr ValueWord ldapconnWords[] = {{kwINACTIVE, 0}, {kwCONNECTED, 1}, {kwERROR, 2}};
// kwUDP is for typing only, so findShownValue(6) returns null even though findWord(kwUDP) gives 6.
// kwALL at -1 only restricts, and 5 has no row.
constexpr ValueWord trptypeWords[] = {{kwLU62, 1},
                                      {kwTCP, 2},
                                      {kwNETBIOS, 3},
                                      {kwSPX, 4},
                                      {kwUDP, 6, Use::typed},
                                      {kwALL, -1, Use::restricting}};
// kwONLYMCA is marked as shown: a response with 3 can be put into words, but the row is not meant
// for input.
constexpr ValueWord putautWords[] = {{kwDEF, 1}, {kwCTX, 2}, {kwONLYMCA, 3, Use::shown}};
// kwALL takes 5, in the middle of the types, and only restricts, so findShownValue(5) returns
// null. kwMQTT can be shown for 10 but is not marked for typing.
constexpr ValueWord chltypeWords[] = {{kwSDR, 1},
                                      {kwSVR, 2},
                                      {kwRCVR, 3},
                                      {kwRQSTR, 4},
                                      {kwCLNTCONN, 6},
                                      {kwSVRCONN, 7},
                                      {kwCLUSRCVR, 8},
                                      {kwCLUSSDR, 9},
                                      {kwMQTT, 10, Use::shown},
                                      {kwAMQP, 11},
                                      {kwALL, 5, Use::restricting}};
// For idInDoubtAction, numbered from 1, so 0 is neither a commit nor a backout.
constexpr ValueWord inDoubtActionWords[] = {{kwCOMMIT, 1}, {kwBACKOUT, 2}};
// Process is 1 and thread is 2, without a word for 0.
constexpr ValueWord mcatypeWords[] = {{kwPROCESS, 1}, {kwTHREAD, 2}};
// A flag with the unusual values 1011 and 1012 instead of 0 and 1. Its keyword, kwCURRENT, is the
// word for 1011, and a plain 0 or 1 finds no word.
constexpr ValueWord currentWords[] = {{kwCURRENT, 1011}, {kwSAVED, 1012}};
// For idChannelTable; the two tables are numbered from 1.
constexpr ValueWord chltableWords[] = {{kwQMGRTBL, 1}, {kwCLNTTBL, 2}};
// The values 10 to 12 have no row, so the last two states must keep 13 and 14. Running is 3, not 2
// as in chinitWords.
constexpr ValueWord channelStatusWords[] = {{kwINACTIVE, 0},     {kwBINDING, 1},       {kwSTARTING, 2},
                                            {kwRUNNING, 3},      {kwSTOPPING, 4},      {kwRETRYING, 5},
                                            {kwSTOPPED, 6},      {kwREQUESTING, 7},    {kwPAUSED, 8},
                                            {kwDISCONNECTED, 9}, {kwINITIALIZING, 13}, {kwSWITCHING, 14}};
// Has two states out of a longer numbering: kwRUNNING is 3 as in channelStatusWords, while 0 has a
// word of its own instead of kwINACTIVE.
constexpr ValueWord mcastatWords[] = {{kwNotRunning, 0}, {kwRUNNING, 3}};
// Normal is 1 here, against 0 in usageWords and npmclassWords, so a zero finds no word.
constexpr ValueWord npmspeedWords[] = {{kwNORMAL, 1}, {kwFAST, 2}};
// Shared by idKeepAliveInterval and idAmqpKeepAlive. The value -1 lies below the range 0 to 99999
// of the first, so it cannot be mistaken for an interval.
constexpr ValueWord automatic[] = {{kwAUTO, -1}};
// A zero means required. kwNEVER can be shown for 2, but its use does not mark it for typing.
constexpr ValueWord sslcauthWords[] = {{kwREQUIRED, 0}, {kwOPTIONAL, 1}, {kwNEVER, 2, Use::shown}};
// Words for the items of a list. Only 0 and 8 are known here, and the numbers between them belong
// to compmsgWords or to neither table.
constexpr ValueWord comphdrWords[] = {{kwNONE, 0}, {kwSYSTEM, 8}};
// kwANY is 268435455, or 0x0FFFFFFF, with the low 28 bits set. The other values are looked up
// whole, so 3 finds no word and is not read as kwRLE with kwZLIBFAST.
constexpr ValueWord compmsgWords[] = {
    {kwNONE, 0}, {kwRLE, 1}, {kwZLIBFAST, 2}, {kwZLIBHIGH, 4}, {kwANY, 268435455}};
// The values go in hundreds, except kwNETCONNECT at 1250 between 1200 and 1300. A zero shows as a
// blank, so a channel without a substate still has a word for it.
constexpr ValueWord substateWords[] = {
    {kwBlank, 0},         {kwENDBATCH, 100},  {kwSEND, 200},      {kwRECEIVE, 300},     {kwSERIALIZE, 400},
    {kwRESYNCH, 500},     {kwHEARTBEAT, 600}, {kwSCYEXIT, 700},   {kwRCVEXIT, 800},     {kwSENDEXIT, 900},
    {kwMSGEXIT, 1000},    {kwMREXIT, 1100},   {kwCHADEXIT, 1200}, {kwNETCONNECT, 1250}, {kwSSLHANDSHK, 1300},
    {kwNAMESERVER, 1400}, {kwKXPUT, 1500},    {kwKXGET, 1600},    {kwKXICALL, 1700},    {kwCOMPRESS, 1800}};
// 5 is a value of its own and not a sum of others; 1 and 3 find no word.
constexpr ValueWord defcdispWords[] = {{kwSHARED, 2}, {kwPRIVATE, 4}, {kwFIXSHARED, 5}};
// For idConnectionAffinity, with kwNONE at 0, so a zero has a word.
constexpr ValueWord affinityWords[] = {{kwNONE, 0}, {kwPREFERRED, 1}};
// Runs from -2 to 2, with the two broadest choices below zero. nsubhistWords agrees with it on
// kwALL and kwNONE but has no further words.
constexpr ValueWord mcpropWords[] = {{kwCOMPAT, -2}, {kwALL, -1}, {kwNONE, 0}, {kwUSER, 1}, {kwREPLY, 2}};
// For a numeric attribute: -1 and 0 get words, while a count such as 10 finds no row.
constexpr ValueWord nsubhistWords[] = {{kwALL, -1}, {kwNONE, 0}};
// kwALL is an ordinary row here with 3, and 0 is kwGENERIC, so an unset match does not mean all.
constexpr ValueWord matchWords[] = {{kwGENERIC, 0}, {kwRUNCHECK, 1}, {kwEXACT, 2}, {kwALL, 3}};
// A zero means kwMAP; kwCHANNEL is 2 here and 6 in objtypeWords.
constexpr ValueWord usersrcWords[] = {{kwMAP, 0}, {kwNOACCESS, 1}, {kwCHANNEL, 2}};
// The value 2 is kwQMGR and disabled is 3, whereas defreadaWords has disabled at 2.
constexpr ValueWord defreconWords[] = {{kwNO, 0}, {kwYES, 1}, {kwQMGR, 2}, {kwDISABLED, 3}};
// The two forms of one protocol stand apart, at 1 and 4, so the numbers follow no order of
// versions.
constexpr ValueWord protocolWords[] = {{kwMQTTV3, 1}, {kwHTTP, 2}, {kwAMQP, 3}, {kwMQTTV311, 4}};
// There is no row for 3, so kwTLSV12 must stay at 4; findShownValue(3) returns null rather than a
// combination of 1 and 2.
constexpr ValueWord secprotWords[] = {{kwNONE, 0}, {kwSSLV3, 1}, {kwTLSV1, 2}, {kwTLSV12, 4}};

// ---- By identifier. Those from 1901 and from 3901 on belong to keywords that no response carries ----

constexpr Attribute attributes[] = {
    {idApplicationType, kwAPPLTYPE, Kind::number, appltypeWords},
    {idCcsid, kwCCSID, Kind::number, ccsidWords, {0, 65535}},
    {3, kwCURDEPTH, Kind::number},
    {4, kwDEFSOPT, Kind::word, defsoptWords},
    {idDefaultPersistence, kwDEFPSIST, Kind::word, noOrYes},
    {idDefaultPriority, kwDEFPRTY, Kind::number, defprtyWords, {0, 9}},
    {7, kwDEFTYPE, Kind::word, deftypeWords},
    {8, kwHARDENBO, Kind::flag, hardenboWords},
    {idInhibitGet, kwGET, Kind::word, enabledOrDisabled},
    {idInhibitPut, kwPUT, Kind::word, enabledOrDisabled},
    {11, kwMAXHANDS, Kind::number},
    {idUsage, kwUSAGE, Kind::word, usageWords},
    {idMaxMessageLength, kwMAXMSGL, Kind::number, {}, {0, 104857600}},
    {14, kwMAXPRTY, Kind::number},
    {idMaxDepth, kwMAXDEPTH, Kind::number},
    {16, kwMSGDLVSQ, Kind::word, msgdlvsqWords},
    {17, kwIPPROCS, Kind::number},
    {18, kwOPPROCS, Kind::number},
    {19, kwNAMCOUNT, Kind::number},
    {idQueueType, kwTYPE, Kind::word, queueTypeWords},
    {21, kwRETINTVL, Kind::number},
    {22, kwBOTHRESH, Kind::number},
    {23, kwSHARE, Kind::flag, shareWords},
    {24, kwTRIGGER, Kind::flag, triggerWords},
    {25, kwTRIGINT, Kind::number},
    {26, kwTRIGMPRI, Kind::number},
    {27, noWord, Kind::number, {}, usualRange, Shown::never},
    {28, kwTRIGTYPE, Kind::word, trigtypeWords},
    {29, kwTRIGDPTH, Kind::number},
    {30, kwSYNCPT, Kind::flag, syncptWords},
    {31, kwCMDLEVEL, Kind::number},
    {32, kwPLATFORM, Kind::word, platformWords},
    {33, kwMAXUMSGS, Kind::number},
    {34, kwDISTL, Kind::word, noOrYes},
    {39, kwEXPRYINT, Kind::number, expryintWords},
    {40, kwQDEPTHHI, Kind::number},
    {41, kwQDEPTHLO, Kind::number},
    {42, kwQDPMAXEV, Kind::word, disabledOrEnabled},
    {43, kwQDPHIEV, Kind::word, disabledOrEnabled},
    {44, kwQDPLOEV, Kind::word, disabledOrEnabled},
    {45, kwSCOPE, Kind::word, scopeWords},
    {46, kwQSVCIEV, Kind::word, qsvcievWords},
    {47, kwAUTHOREV, Kind::word, disabledOrEnabled},
    {48, kwINHIBTEV, Kind::word, disabledOrEnabled},
    {49, kwLOCALEV, Kind::word, disabledOrEnabled},
    {50, kwREMOTEEV, Kind::word, disabledOrEnabled},
    {51, kwCONFIGEV, Kind::word, disabledOrEnabled},
    {52, kwSTRSTPEV, Kind::word, disabledOrEnabled},
    {53, kwPERFMEV, Kind::word, disabledOrEnabled},
    {54, kwQSVCINT, Kind::number},
    {55, kwCHAD, Kind::word, disabledOrEnabled},
    {56, kwCHADEV, Kind::word, disabledOrEnabled},
    {57, kwINDXTYPE, Kind::word, indxtypeWords},
    {58, kwCLWLLEN, Kind::number},
    {59, kwCLUSQT, Kind::word, clusqtWords},
    {61, kwDEFBIND, Kind::word, defbindWords},
    {62, kwPSID, Kind::number, {}, usualRange, Shown::comment},
    {63, kwQSGDISP, Kind::word, qsgdispWords},
    {64, kwIGQ, Kind::word, disabledOrEnabled},
    {65, kwIGQAUT, Kind::word, igqautWords},
    {idAuthInfoType, kwAUTHTYPE, Kind::word, authtypeWords},
    {68, kwMARKINT, Kind::number, noLimit, usualRange, Shown::signedNumber},
    {69, kwSSLTASKS, Kind::number},
    {72, kwNLTYPE, Kind::word, nltypeWords},
    {73, kwCHLEV, Kind::word, chlevWords},
    {74, kwBRIDGEEV, Kind::word, disabledOrEnabled},
    {75, kwSSLEV, Kind::word, disabledOrEnabled},
    {76, kwSSLRKEYC, Kind::number},
    {77, kwSQQMNAME, Kind::word, sqqmnameWords},
    {78, kwNPMCLASS, Kind::word, npmclassWords},
    {81, kwMONINT, Kind::number},
    {92, kwSSLFIPS, Kind::word, noOrYes},
    {93, kwIPADDRV, Kind::word, ipaddrvWords},
    {94, kwLOGGEREV, Kind::word, disabledOrEnabled},
    {95, kwCLWLRANK, Kind::number},
    {96, kwCLWLPRTY, Kind::number},
    {97, kwCLWLMRUC, Kind::number},
    {98, kwCLWLUSEQ, Kind::word, clwluseqWords},
    {99, kwCMDEV, Kind::word, cmdevWords},
    {100, kwACTCHL, Kind::number},
    {101, kwCHIADAPS, Kind::number},
    {102, kwADOPTCHK, Kind::word, adoptchkWords},
    {103, kwADOPTMCA, Kind::word, adoptmcaWords},
    {104, noWord, Kind::number, {}, usualRange, Shown::never},
    {105, kwCHIDISPS, Kind::number},
    {106, kwDNSWLM, Kind::word, noOrYes},
    {107, kwLSTRTMR, Kind::number},
    {108, kwLU62CHL, Kind::number},
    {109, kwMAXCHL, Kind::number},
    {110, kwOPORTMIN, Kind::number},
    {111, kwRCVTIME, Kind::number},
    {112, kwRCVTTYPE, Kind::word, rcvttypeWords},
    {113, kwRCVTMIN, Kind::number},
    {114, kwTCPCHL, Kind::number},
    {115, kwTCPKEEP, Kind::word, noOrYes},
    {116, kwTCPSTACK, Kind::word, tcpstackWords},
    {117, kwTRAXSTR, Kind::word, noOrYes},
    {118, kwTRAXTBL, Kind::number},
    {119, kwSCHINIT, Kind::word, schinitWords},
    {120, kwSCMDSERV, Kind::word, schinitWords},
    {121, kwSERVTYPE, Kind::word, servtypeWords},
    {idChannelMonitoring, kwMONCHL, Kind::word, monchlWords},
    {123, kwMONQ, Kind::word, monchlWords},
    {124, kwMONACLS, Kind::word, monaclsWords},
    {127, kwSTATKXI, Kind::word, offOrOn},
    {128, kwSTATQ, Kind::word, statqWords},
    {idChannelStatistics, kwSTATCHL, Kind::word, monchlWords},
    {130, kwSTATACLS, Kind::word, monaclsWords},
    {131, kwSTATINT, Kind::number},
    {133, kwACCTKXI, Kind::word, offOrOn},
    {134, kwACCTQ, Kind::word, statqWords},
    {135, kwACCTINT, Kind::number},
    {136, kwACCTCONO, Kind::word, disabledOrEnabled},
    {137, kwROUTEREC, Kind::word, routerecWords},
    {138, kwACTIVREC, Kind::word, routerecWords},
    {idServiceControl, kwCONTROL, Kind::word, controlWords},
    {140, kwOPORTMAX, Kind::number},
    {141, kwSCYCASE, Kind::word, scycaseWords},
    {175, kwDURSUB, Kind::word, dursubWords},
    {176, kwMCAST, Kind::word, mcastWords},
    {181, kwPUB, Kind::word, pubWords},
    {182, kwSUB, Kind::word, pubWords},
    {183, kwTREELIFE, Kind::number},
    {184, kwDEFPRESP, Kind::word, defprespWords},
    {185, kwDEFPSIST, Kind::word, defpsistWords},
    {186, kwMASTER, Kind::word, noOrYes},
    {187, kwPSMODE, Kind::word, psmodeWords},
    {188, kwDEFREADA, Kind::word, defreadaWords},
    {189, kwREADA, Kind::word, readaWords},
    {idPropertyControl, kwPROPCTL, Kind::word, propctlWords},
    {192, kwMAXPROPL, Kind::number, noLimit, usualRange, Shown::signedNumber},
    {idTargetType, kwTARGTYPE, Kind::word, targtypeWords},
    {195, kwPMSGDLV, Kind::word, pmsgdlvWords},
    {196, kwNPMSGDLV, Kind::word, pmsgdlvWords},
    {199, kwPROXYSUB, Kind::word, proxysubWords},
    {203, kwPSNPMSG, Kind::word, psnpmsgWords},
    {idSubscriptionCount, kwSUBCOUNT, Kind::number},
    {205, kwPSNPRES, Kind::word, psnpresWords},
    {206, kwPSRTYCNT, Kind::number},
    {207, kwPSSYNCPT, Kind::word, pssyncptWords},
    {idTopicType, kwTYPE, Kind::word, topicTypeWords},
    {215, kwPUBCOUNT, Kind::number},
    {216, kwWILDCARD, Kind::word, wildcardWords},
    {218, kwSUBSCOPE, Kind::word, subscopeWords},
    {219, kwPUBSCOPE, Kind::word, subscopeWords},
    {221, kwGROUPUR, Kind::word, disabledOrEnabled},
    {idCommInfoType, kwTYPE, Kind::word, commInfoTypeWords},
    {232, kwCOMMEV, Kind::word, chlevWords},
    {233, kwBRIDGE, Kind::word, disabledOrEnabled},
    {idUseDeadLetterQueue, kwUSEDLQ, Kind::word, usedlqWords},
    {idTolerateUnprotected, kwTOLERATE, Kind::flag, tolerateWords},
    {236, kwSIGNALG, Kind::word, signalgWords},
    {237, kwENCALG, Kind::word, encalgWords},
    {idPolicyVersion, noWord, Kind::number, {}, usualRange, Shown::never},
    {239, kwACTVCONO, Kind::word, disabledOrEnabled},
    {240, kwACTVTRC, Kind::word, offOrOn},
    {243, kwXRCAP, Kind::word, noOrYes},
    {245, kwCFCONLOS, Kind::word, cfconlosWords},
    {idSuiteB, kwSUITEB, Kind::wordList, suitebWords},
    {248, kwCHLAUTH, Kind::word, disabledOrEnabled},
    {249, kwPSCLUS, Kind::word, disabledOrEnabled},
    {250, kwDEFCLXQ, Kind::word, defclxqWords},
    {251, kwSPLCAP, Kind::word, splcapWords},
    {252, kwCERTVPOL, Kind::word, certvpolWords},
    {253, kwTPCOUNT, Kind::number, tpcountWords},
    {254, kwREVDNS, Kind::word, enabledOrDisabled},
    {255, kwCLROUTE, Kind::word, clrouteWords},
    {256, kwCLSTATE, Kind::word, clstateWords},
    {idCheckLocalBinding, kwCHCKLOCL, Kind::word, chckloclWords},
    {idCheckClientBinding, kwCHCKCLNT, Kind::word, chckclntWords},
    {idFailureDelay, kwFAILDLAY, Kind::number},
    {idAdoptContext, kwADOPTCTX, Kind::word, noOrYes},
    {idSecureCommunications, kwSECCOMM, Kind::word, seccommWords},
    {262, kwDISTYPE, Kind::word, distypeWords},
    {idAuthorisationMethod, kwAUTHORMD, Kind::word, authormdWords},
    {idNestedGroups, kwNESTGRP, Kind::word, noOrYes},
    {265, kwAMQPCAP, Kind::word, noOrYes},
    {idAuthenticationMethod, kwAUTHENMD, Kind::word, authenmdWords},
    {267, kwKEYREUSE, Kind::number, keyreuseWords},
    {idForce, kwFORCE, Kind::flag, forceWords, usualRange, Shown::generic},
    {idReplace, kwREPLACE, Kind::flag, replaceWords, usualRange, Shown::generic},
    {idPurge, kwPURGE, Kind::flag, purgeWords, usualRange, Shown::generic},
    {idObjectType, kwOBJTYPE, Kind::word, objtypeWords},
    {idOpenOptions, kwOPENOPTS, Kind::number, openoptsWords, usualRange, Shown::options, Input::wordsAlone},
    {idOpenType, kwOPENTYPE, Kind::word, opentypeWords, usualRange, Shown::generic},
    {idProcessId, kwPID, Kind::number, {}, usualRange, Shown::blankBehind},
    {idThreadId, kwTID, Kind::number, tidWords, usualRange, Shown::blankBehind},
    {idUncommittedMessages, kwUNCOM, Kind::number, uncomWords},
    {1028, kwHSTATE, Kind::word, hstateWords},
    {1078, kwTYPE, Kind::word, refreshTypeWords},
    {1084, kwDEFTYPE, Kind::word, clusterDefinitionWords},
    {1085, kwQMTYPE, Kind::word, qmtypeWords},
    {idAction, kwTYPE, Kind::word, actionWords},
    {1087, kwSUSPEND, Kind::word, noOrYes},
    {idRefreshRepository, kwREPOS, Kind::yesOrNo, {}, usualRange, Shown::generic},
    {1098, kwINPUT, Kind::word, inputWords},
    {1099, kwOUTPUT, Kind::word, noOrYes},
    {1100, kwSET, Kind::word, noOrYes},
    {1101, kwINQUIRE, Kind::word, noOrYes},
    {1102, kwBROWSE, Kind::word, noOrYes},
    {idQueueStatusType, kwTYPE, Kind::word, queueStatusTypeWords},
    {idConnectOptions, kwCONNOPTS, Kind::number, connoptsWords, usualRange, Shown::options,
     Input::wordsAlone},
    {idConnectionInfoType, kwTYPE, Kind::word, connectionInfoTypeWords, usualRange, Shown::ownLine},
    {1115, kwAUTHLIST, Kind::wordList, authlistWords},
    {idAuthoritiesToAdd, kwAUTHADD, Kind::wordList, authlistWords, usualRange, Shown::generic},
    {idAuthoritiesToRemove, kwAUTHRMV, Kind::wordList, authlistWords, usualRange, Shown::generic},
    {1118, kwENTTYPE, Kind::word, enttypeWords},
    {1128, kwUOWSTATE, Kind::word, uowstateWords},
    {1132, kwURTYPE, Kind::word, urtypeWords},
    {idQueueManagerStatus, kwSTATUS, Kind::word, queueManagerStatusWords},
    {1226, kwQTIME, Kind::pair, {}, usualRange, Shown::blankBehind},
    {1227, kwMSGAGE, Kind::number, blankForNone, usualRange, Shown::signedNumber},
    {idAuthorityOptions, kwAUTHOPTS, Kind::number, authoptsWords, usualRange, Shown::options,
     Input::wordsAlone},
    {1230, kwCONNS, Kind::number},
    {1232, kwCHINIT, Kind::word, chinitWords},
    {1233, kwCMDSERV, Kind::word, chinitWords},
    {1243, kwENCODING, Kind::number, encodingWords, usualRange, Shown::hexadecimal},
    {1244, kwEXPIRY, Kind::number, expiryWords},
    {idServiceStatus, kwSTATUS, Kind::word, chinitWords},
    {1262, kwUIDSUPP, Kind::word, noOrYes},
    {1263, kwIFVER, Kind::number},
    {1271, kwPSPROP, Kind::word, pspropWords},
    {idDestinationClass, kwDESTCLAS, Kind::word, destclasWords},
    {idDurable, kwDURABLE, Kind::word, durableWords},
    {1275, kwSUBSCOPE, Kind::word, subscriptionScopeWords},
    {1277, kwVARUSER, Kind::word, varuserWords},
    {1280, kwREQONLY, Kind::word, yesOrNo},
    {1283, kwPUBPRTY, Kind::number, pubprtyWords},
    {1288, kwWSCHEMA, Kind::word, wschemaWords},
    {idSubscriptionType, kwSUBTYPE, Kind::word, subtypeWords},
    {1290, kwNUMMSGS, Kind::number, blankForNone, usualRange, Shown::signedNumber},
    {1300, kwRETAINED, Kind::word, noOrYes},
    {idTopicStatusType, kwREQONLY, Kind::word, reqonlyWords},
    {1304, kwNUMPUBS, Kind::number},
    {idClearType, kwTYPE, Kind::word, clearTypeWords},
    {1306, kwSCOPE, Kind::word, clearScopeWords},
    {1307, kwSUBLEVEL, Kind::number},
    {1308, kwASTATE, Kind::word, astateWords},
    {1311, kwSTATUS, Kind::word, pubSubStatusWords},
    {idPubSubType, kwTYPE, Kind::word, pubSubTypeWords},
    {1321, kwSELTYPE, Kind::word, seltypeWords},
    {1325, kwSTANDBY, Kind::word, standbyWords},
    {1351, kwMCASTREL, Kind::pair, {}, usualRange, Shown::blankBehind},
    {idChannelAuthType, kwTYPE, Kind::word, channelAuthTypeWords},
    {1398, kwAUTHREC, Kind::word, noOrYes},
    {1409, kwLDAPCONN, Kind::word, ldapconnWords},
    {idTransportType, kwTRPTYPE, Kind::word, trptypeWords},
    {idBatchSize, kwBATCHSZ, Kind::number, {}, {1, 9999}},
    {idDisconnectInterval, kwDISCINT, Kind::number},
    {idShortRetryInterval, kwSHORTTMR, Kind::number},
    {idShortRetryCount, kwSHORTRTY, Kind::number},
    {idLongRetryInterval, kwLONGTMR, Kind::number},
    {idLongRetryCount, kwLONGRTY, Kind::number},
    {idPutAuthority, kwPUTAUT, Kind::word, putautWords},
    {idSequenceNumberWrap, kwSEQWRAP, Kind::number, {}, {100, 999999999}},
    {idChannelMaxMessageLength, kwMAXMSGL, Kind::number, {}, {0, 104857600}},
    {idChannelType, kwCHLTYPE, Kind::word, chltypeWords},
    {1513, kwNTBNAMES, Kind::number},
    {idDataConversion, kwCONVERT, Kind::word, noOrYes},
    {idInDoubtAction, kwACTION, Kind::word, inDoubtActionWords, usualRange, Shown::generic},
    {idMcaType, kwMCATYPE, Kind::word, mcatypeWords},
    {1518, kwSESSIONS, Kind::number},
    {1519, kwADAPTER, Kind::number},
    {1520, kwCOMMANDS, Kind::number},
    {1521, kwSOCKET, Kind::number},
    {idPort, kwPORT, Kind::number},
    {1523, kwCURRENT, Kind::flag, currentWords},
    {idChannelTable, kwCHLTABLE, Kind::word, chltableWords},
    {1527, kwSTATUS, Kind::word, channelStatusWords},
    {1528, kwINDOUBT, Kind::word, noOrYes},
    {1529, kwLSTSEQNO, Kind::number},
    {1531, kwCURMSGS, Kind::number},
    {1532, kwCURSEQNO, Kind::number},
    {1534, kwMSGS, Kind::number},
    {1535, kwBYTSSENT, Kind::number},
    {1536, kwBYTSRCVD, Kind::number},
    {1537, kwBATCHES, Kind::number},
    {1538, kwBUFSSENT, Kind::number},
    {1539, kwBUFSRCVD, Kind::number},
    {1540, kwLONGRTS, Kind::number},
    {1541, kwSHORTRTS, Kind::number},
    {1542, kwMCASTAT, Kind::word, mcastatWords},
    {1543, kwSTOPREQ, Kind::word, noOrYes},
    {idMessageRetryCount, kwMRRTY, Kind::number},
    {idMessageRetryInterval, kwMRTMR, Kind::number},
    {idNonPersistentSpeed, kwNPMSPEED, Kind::word, npmspeedWords},
    {idHeartbeatInterval, kwHBINT, Kind::number, {}, {0, 999999}},
    {idBatchInterval, kwBATCHINT, Kind::number},
    {idNetworkPriority, kwNETPRTY, Kind::number},
    {idKeepAliveInterval, kwKAINT, Kind::number, automatic, {0, 99999}},
    {idBatchHeartbeat, kwBATCHHB, Kind::number},
    {idSslClientAuthentication, kwSSLCAUTH, Kind::word, sslcauthWords},
    {idHeaderCompression, kwCOMPHDR, Kind::wordList, comphdrWords},
    {idMessageCompression, kwCOMPMSG, Kind::wordList, compmsgWords},
    {idClusterRank, kwCLWLRANK, Kind::number},
    {idClusterPriority, kwCLWLPRTY, Kind::number},
    {idClusterWeight, kwCLWLWGHT, Kind::number},
    {idListenerStatus, kwSTATUS, Kind::word, chinitWords},
    {idListenerControl, kwCONTROL, Kind::word, controlWords},
    {1602, kwBACKLOG, Kind::number},
    {1604, kwXQTIME, Kind::pair},
    {1605, kwNETTIME, Kind::pair},
    {1606, kwEXITTIME, Kind::pair},
    {1607, kwXBATCHSZ, Kind::pair},
    {1608, kwXQMSGSA, Kind::number},
    {1609, kwSUBSTATE, Kind::word, substateWords},
    {1610, kwSSLRKEYS, Kind::number},
    {1611, kwCOMPRATE, Kind::pair},
    {1612, kwCOMPTIME, Kind::pair},
    {1614, kwDEFCDISP, Kind::word, defcdispWords},
    {idSharingConversations, kwSHARECNV, Kind::number},
    {1616, kwMAXSHCNV, Kind::number},
    {1617, kwCURSHCNV, Kind::number},
    {idMaxInstances, kwMAXINST, Kind::number},
    {idMaxInstancesPerClient, kwMAXINSTC, Kind::number},
    {idClientWeight, kwCLNTWGHT, Kind::number, {}, {0, 99}},
    {idConnectionAffinity, kwAFFINITY, Kind::word, affinityWords},
    {idResetSequence, kwRESETSEQ, Kind::number, uncomWords},
    {idBatchDataLimit, kwBATCHLIM, Kind::number, {}, usualRange, Shown::blankBehind},
    {1625, kwMSGHIST, Kind::number},
    {1626, kwMCPROP, Kind::word, mcpropWords},
    {1627, kwNSUBHIST, Kind::number, nsubhistWords},
    {1628, kwMCHBINT, Kind::number},
    {idUseClientId, kwUSECLTID, Kind::word, noOrYes},
    {1633, kwMSGSNT, Kind::number},
    {1634, kwMSGRCVD, Kind::number},
    {idChannelAuthMatch, kwMATCH, Kind::word, matchWords},
    {1638, kwUSERSRC, Kind::word, usersrcWords},
    {1639, kwWARN, Kind::word, noOrYes},
    {idDefaultReconnect, kwDEFRECON, Kind::word, defreconWords},
    {1643, kwPROTOCOL, Kind::word, protocolWords},
    {idAmqpKeepAlive, kwAMQPKA, Kind::number, automatic},
    {1645, kwSECPROT, Kind::word, secprotWords},
    {1901, kwCLRTYPE, Kind::anyWord, {}, usualRange, Shown::generic},
    {1902, kwCLUSINFO, Kind::number, {}, usualRange, Shown::generic},
    {1903, kwDATALEN, Kind::number, {}, usualRange, Shown::generic},
    {1904, kwDEPTH, Kind::anyWord, {}, usualRange, Shown::generic},
    {1905, kwDQM, Kind::number, {}, usualRange, Shown::generic},
    {1906, kwEVENT, Kind::number, {}, usualRange, Shown::generic},
    {1907, kwINCLINT, Kind::number, {}, usualRange, Shown::generic},
    {1908, kwMODE, Kind::anyWord, {}, usualRange, Shown::generic},
    {1909, kwMONITOR, Kind::number, {}, usualRange, Shown::generic},
    {1910, kwOBJECT, Kind::anyWord, {}, usualRange, Shown::generic},
    {1911, kwPROVIDED, Kind::anyWord, {}, usualRange, Shown::generic},
    {1912, kwPUBSUB, Kind::number, {}, usualRange, Shown::generic},
    {1913, kwQMGR, Kind::number, {}, usualRange, Shown::generic},
    {1914, kwQUEUES, Kind::anyWord, {}, usualRange, Shown::generic},
    {1915, kwSBSTATUS, Kind::anyWord, {}, usualRange, Shown::generic},
    {1916, kwSEQNUM, Kind::number, {}, usualRange, Shown::generic},
    {1917, kwSUMMARY, Kind::number, {}, usualRange, Shown::generic},
    {1918, kwSYSTEM, Kind::number, {}, usualRange, Shown::generic},
    {idApplicationId, kwAPPLICID, Kind::string, {}, {1, 256}},
    {2002, kwTARGET, Kind::string, {}, {1, 1024}},
    {2003, kwCOMMANDQ, Kind::string, {}, {1, 1024}},
    {2004, kwCRDATE, Kind::string, {}, {1, 1024}},
    {2005, kwCRTIME, Kind::string, {}, {1, 1024}},
    {2006, kwDEADQ, Kind::string, {}, {1, 1024}},
    {idEnvironmentData, kwENVRDATA, Kind::string, {}, {1, 128}},
    {2008, kwINITQ, Kind::string, {}, {1, 1024}},
    {idNamelistDescription, kwDESCR, Kind::string, {}, {1, 64}},
    {idNamelistName, kwNAMELIST, Kind::string, {}, {1, 1024}},
    {2011, kwDESCR, Kind::string, {}, {1, 64}},
    {idProcessName, kwPROCESS, Kind::string, {}, {1, 1024}},
    {idQueueDescription, kwDESCR, Kind::string, {}, {1, 64}},
    {2014, kwDESCR, Kind::string, {}, {1, 64}},
    {idQueueManagerName, kwQMNAME, Kind::string, {}, {1, 48}},
    {idQueueName, kwQUEUE, Kind::string, {}, {1, 1024}},
    {idRemoteQueueManagerName, kwRQMNAME, Kind::string, {}, {1, 1024}},
    {2018, kwRNAME, Kind::string, {}, {1, 1024}},
    {2019, kwBOQNAME, Kind::string, {}, {1, 1024}},
    {idNames, kwNAMES, Kind::stringList, {}, {1, 48}},
    {idProcessUserData, kwUSERDATA, Kind::string, {}, {1, 128}},
    {2022, kwSTGCLASS, Kind::string, {}, {1, 1024}},
    {2023, kwTRIGDATA, Kind::string, {}, {1, 1024}},
    {2024, kwXMITQ, Kind::string, {}, {1, 1024}},
    {2025, kwDEFXMITQ, Kind::string, {}, {1, 1024}},
    {2026, kwCHADEXIT, Kind::string, {}, {1, 1024}},
    {idAlterationDate, kwALTDATE, Kind::string, {}, {1, 1024}},
    {idAlterationTime, kwALTTIME, Kind::string, {}, {1, 1024}},
    {idClusterName, kwCLUSTER, Kind::string, {}, {1, 48}},
    {idClusterNamelist, kwCLUSNL, Kind::string, {}, {1, 48}},
    {idClusterQueueManagerName, kwCLUSQMGR, Kind::string, {}, {1, 1024}},
    {idQueueManagerId, kwQMID, Kind::string, {}, {1, 48}},
    {2033, kwCLWLEXIT, Kind::string, {}, {1, 1024}},
    {2034, kwCLWLDATA, Kind::string, {}, {1, 1024}},
    {2035, kwREPOS, Kind::string, {}, {1, 1024}},
    {2036, kwREPOSNL, Kind::string, {}, {1, 1024}},
    {2037, kwCLUSDATE, Kind::string, {}, {1, 1024}},
    {2038, kwCLUSTIME, Kind::string, {}, {1, 1024}},
    {2039, kwCFSTRUCT, Kind::string, {}, {1, 1024}},
    {2040, kwQSGNAME, Kind::string, {}, {1, 1024}},
    {2041, kwIGQUSER, Kind::string, {}, {1, 1024}},
    {idAuthInfoName, kwAUTHINFO, Kind::string, {}, {1, 1024}},
    {idAuthInfoDescription, kwDESCR, Kind::string, {}, {1, 64}},
    {idLdapUser, kwLDAPUSER, Kind::string, {}, {1, 1024}},
    {idLdapPassword, kwLDAPPWD, Kind::string, {}, {1, 32}},
    {2049, kwSSLKEYR, Kind::string, {}, {1, 1024}},
    {2050, kwSSLCRLNL, Kind::string, {}, {1, 1024}},
    {idCryptoHardware, kwSSLCRYP, Kind::string, {}, {1, 1024}},
    {idAuthInfoConnectionName, kwCONNAME, Kind::string, {}, {1, 264}},
    {2071, kwDNSGROUP, Kind::string, {}, {1, 1024}},
    {2072, kwLUGROUP, Kind::string, {}, {1, 1024}},
    {2073, kwLUNAME, Kind::string, {}, {1, 1024}},
    {2074, kwLU62ARM, Kind::string, {}, {1, 1024}},
    {2075, kwTCPNAME, Kind::string, {}, {1, 1024}},
    {2076, noWord, Kind::string, {}, {1, 1024}, Shown::never},
    {idServiceName, kwSERVICE, Kind::string, {}, {1, 1024}},
    {2078, kwDESCR, Kind::string, {}, {1, 64}},
    {2079, kwSTARTCMD, Kind::string, {}, {1, 1024}},
    {2080, kwSTARTARG, Kind::string, {}, {1, 1024}},
    {2081, kwSTOPCMD, Kind::string, {}, {1, 1024}},
    {2082, kwSTOPARG, Kind::string, {}, {1, 1024}},
    {2083, kwSTDOUT, Kind::string, {}, {1, 1024}},
    {2084, kwSTDERR, Kind::string, {}, {1, 1024}},
    {2085, noWord, Kind::string, {}, {1, 1024}, Shown::never},
    {idTopicName, kwTOPIC, Kind::string, {}, {1, 1024}},
    {2093, kwDESCR, Kind::string, {}, {1, 64}},
    {idTopicString, kwTOPICSTR, Kind::string, {}, {1, 10240}, Shown::converted, Input::staysEmpty},
    {2096, kwMDURMDL, Kind::string, {}, {1, 1024}},
    {2097, kwMNDURMDL, Kind::string, {}, {1, 1024}},
    {2098, kwRESMDATE, Kind::string, {}, {1, 1024}},
    {2099, kwRESMTIME, Kind::string, {}, {1, 1024}},
    {2101, kwCHILD, Kind::string, {}, {1, 1024}},
    {2102, kwPARENT, Kind::string, {}, {1, 1024}},
    {2105, kwADMIN, Kind::string, {}, {1, 1024}},
    {idOcspUrl, kwOCSPURL, Kind::string, {}, {1, 256}},
    {idCommInfoName, kwCOMMINFO, Kind::string, {}, {1, 1024}},
    {2111, kwDESCR, Kind::string, {}, {1, 64}},
    {idPolicyName, kwPOLICY, Kind::string, {}, {1, 1024}},
    {idSigner, kwSIGNER, Kind::string, {}, {1, 1024}},
    {idRecipient, kwRECIP, Kind::string, {}, {1, 1024}},
    {2115, kwINSTDESC, Kind::string, {}, {1, 1024}},
    {2116, kwINSTNAME, Kind::string, {}, {1, 1024}},
    {2117, kwINSTPATH, Kind::string, {}, {1, 1024}},
    {2118, kwDESCR, Kind::string, {}, {1, 64}},
    {2119, kwCUSTOM, Kind::string, {}, {1, 1024}},
    {2120, kwVERSION, Kind::string, {}, {1, 1024}},
    {idCertificateLabel, kwCERTLABL, Kind::string, {}, {1, 64}},
    {2124, kwCLCHNAME, Kind::string, {}, {1, 1024}},
    {2125, kwCONNAUTH, Kind::string, {}, {1, 1024}},
    {idBaseDnUsers, kwBASEDNU, Kind::string, {}, {1, 1024}},
    {idShortUserField, kwSHORTUSR, Kind::string, {}, {1, 1024}},
    {idUserClass, kwCLASSUSR, Kind::string, {}, {1, 1024}},
    {idUserField, kwUSRFIELD, Kind::string, {}, {1, 1024}},
    {2130, kwSSLCERTI, Kind::string, {}, {1, 1024}},
    {2131, kwCERTQSGL, Kind::string, {}, {1, 1024}},
    {idBaseDnGroups, kwBASEDNG, Kind::string, {}, {1, 1024}},
    {idGroupClass, kwCLASSGRP, Kind::string, {}, {1, 1024}},
    {idGroupField, kwGRPFIELD, Kind::string, {}, {1, 1024}},
    {idFindGroupField, kwFINDGRP, Kind::string, {}, {1, 1024}},
    {3025, kwUSERID, Kind::string, {}, {1, 1024}},
    {idObjectName, kwOBJNAME, Kind::string, {}, {1, 1024}},
    {3058, kwAPPLTAG, Kind::string, {}, {1, 1024}},
    {3060, kwUOWSTDA, Kind::string, {}, {1, 1024}},
    {3061, kwUOWSTTI, Kind::string, {}, {1, 1024}},
    {3062, kwUOWLOGDA, Kind::string, {}, {1, 1024}},
    {3063, kwUOWLOGTI, Kind::string, {}, {1, 1024}},
    {3064, kwUOWLOG, Kind::string, {}, {1, 1024}},
    {idPrincipals, kwPRINCIPAL, Kind::stringList, {}, {1, 1024}, Shown::generic, Input::byClause},
    {idGroups, kwGROUP, Kind::stringList, {}, {1, 1024}, Shown::generic, Input::byClause},
    {idProfileName, kwPROFILE, Kind::string, {}, {1, 48}},
    {3068, kwENTITY, Kind::string, {}, {1, 1024}},
    {3069, kwSERVCOMP, Kind::stringList, {}, {1, 1024}},
    {3070, noWord, Kind::string, {}, {1, 1024}, Shown::never},
    {3071, kwCURRLOG, Kind::string, {}, {1, 1024}},
    {3072, kwRECLOG, Kind::string, {}, {1, 1024}},
    {3073, kwMEDIALOG, Kind::string, {}, {1, 1024}},
    {3128, kwLPUTDATE, Kind::string, {}, {1, 1024}},
    {3129, kwLPUTTIME, Kind::string, {}, {1, 1024}},
    {3130, kwLGETDATE, Kind::string, {}, {1, 1024}},
    {3131, kwLGETTIME, Kind::string, {}, {1, 1024}},
    {3135, kwPUBAPPID, Kind::string, {}, {1, 1024}},
    {3144, kwSTARTDA, Kind::string, {}, {1, 1024}},
    {3145, kwSTARTTI, Kind::string, {}, {1, 1024}},
    {idSubscriptionName, kwSUB, Kind::string, {}, {1, 10240}, Shown::converted, Input::staysEmpty},
    {3153, kwDESTQMGR, Kind::string, {}, {1, 1024}},
    {3154, kwDEST, Kind::string, {}, {1, 1024}},
    {3156, kwSUBUSER, Kind::string, {}, {1, 1024}},
    {idSubscriptionUserData, kwUSERDATA, Kind::string, {}, {1, 10240}, Shown::converted, Input::staysEmpty},
    {idSelector, kwSELECTOR, Kind::string, {}, {1, 10240}, Shown::converted, Input::staysEmpty},
    {3161, kwLPUBDATE, Kind::string, {}, {1, 1024}},
    {3162, kwLPUBTIME, Kind::string, {}, {1, 1024}},
    {3167, kwLMSGTIME, Kind::string, {}, {1, 1024}},
    {3168, kwLMSGDATE, Kind::string, {}, {1, 1024}},
    {3174, kwAPPLDESC, Kind::string, {}, {1, 1024}},
    {3175, kwSTARTDA, Kind::string, {}, {1, 1024}},
    {3176, kwSTARTTI, Kind::string, {}, {1, 1024}},
    {3207, kwCLIENTID, Kind::string, {}, {1, 1024}},
    {idChannelName, kwCHANNEL, Kind::string, {}, {1, 1024}},
    {idChannelDescription, kwDESCR, Kind::string, {}, {1, 64}},
    {idModeName, kwMODENAME, Kind::string, {}, {1, 8}},
    {idTpName, kwTPNAME, Kind::string, {}, {1, 64}},
    {idTransmissionQueue, kwXMITQ, Kind::string, {}, {1, 48}},
    {idConnectionName, kwCONNAME, Kind::string, {}, {1, 264}},
    {idMcaName, kwMCANAME, Kind::string, {}, {1, 20}},
    {idSecurityExit, kwSCYEXIT, Kind::string, {}, {1, 128}},
    {idMessageExit, kwMSGEXIT, Kind::stringList, {}, {1, 128}},
    {idSendExit, kwSENDEXIT, Kind::stringList, {}, {1, 128}},
    {idReceiveExit, kwRCVEXIT, Kind::stringList, {}, {1, 128}},
    {idSecurityData, kwSCYDATA, Kind::string, {}, {1, 32}},
    {idMessageData, kwMSGDATA, Kind::stringList, {}, {1, 32}},
    {idSendData, kwSENDDATA, Kind::stringList, {}, {1, 32}},
    {idReceiveData, kwRCVDATA, Kind::stringList, {}, {1, 32}},
    {idUserId, kwUSERID, Kind::string, {}, {1, 12}},
    {idPassword, kwPASSWORD, Kind::string, {}, {1, 12}},
    {idLocalAddress, kwLOCLADDR, Kind::string, {}, {1, 48}},
    {3521, kwLOCLNAME, Kind::string, {}, {1, 1024}},
    {3524, kwLSTMSGTI, Kind::string, {}, {1, 1024}},
    {3525, kwLSTMSGDA, Kind::string, {}, {1, 1024}},
    {idMcaUser, kwMCAUSER, Kind::string, {}, {1, 64}},
    {3528, kwCHSTATI, Kind::string, {}, {1, 1024}},
    {3529, kwCHSTADA, Kind::string, {}, {1, 1024}},
    {3530, kwJOBNAME, Kind::string, {}, {1, 1024}},
    {3531, kwLSTLUWID, Kind::string, {}, {1, 1024}},
    {3532, kwCURLUWID, Kind::string, {}, {1, 1024}},
    {idMessageRetryExit, kwMREXIT, Kind::string, {}, {1, 128}},
    {idMessageRetryData, kwMRDATA, Kind::string, {}, {1, 32}},
    {idCipherSpec, kwSSLCIPH, Kind::string, {}, {1, 32}},
    {idPeerName, kwSSLPEER, Kind::string, {}, {1, 1024}},
    {3547, kwSSLPEER, Kind::string, {}, {1, 1024}},
    {3548, kwRAPPLTAG, Kind::string, {}, {1, 1024}},
    {3550, kwSSLCERTI, Kind::string, {}, {1, 1024}},
    {3552, kwIPADDR, Kind::string, {}, {1, 1024}},
    {idListenerName, kwLISTENER, Kind::string, {}, {1, 1024}},
    {3555, kwDESCR, Kind::string, {}, {1, 64}},
    {3556, kwSTARTDA, Kind::string, {}, {1, 1024}},
    {3557, kwSTARTTI, Kind::string, {}, {1, 1024}},
    {3558, kwSSLKEYDA, Kind::string, {}, {1, 1024}},
    {3559, kwSSLKEYTI, Kind::string, {}, {1, 1024}},
    {3560, kwRVERSION, Kind::string, {}, {1, 1024}},
    {3561, kwRPRODUCT, Kind::string, {}, {1, 1024}},
    {3562, kwGRPADDR, Kind::string, {}, {1, 1024}},
    {3563, kwJAASCFG, Kind::string, {}, {1, 1024}},
    {3564, kwCLIENTID, Kind::string, {}, {1, 1024}},
    {3565, kwSSLKEYP, Kind::string, {}, {1, 1024}},
    {idAddressList, kwADDRLIST, Kind::stringList, {}, {1, 264}},
    {3567, kwCLNTUSER, Kind::string, {}, {1, 1024}},
    {idUserList, kwUSERLIST, Kind::stringList, {}, {1, 64}},
    {3569, kwSSLCIPH, Kind::string, {}, {1, 1024}},
    {idTopicRoot, kwTPROOT, Kind::string, {}, {1, 1024}},
    {3901, kwADDRESS, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3902, kwCHSTATUS, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3903, kwNAME, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3904, kwQNAME, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3905, kwSUBNAME, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3906, kwTOPICOBJ, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {3907, kwURID, Kind::string, {}, {1, 1024}, Shown::generic, Input::byClause},
    {idUnshownToken, noWord, Kind::bytes, {}, {1, 1024}, Shown::never},
    {idExternalUnitOfWork, kwEXTURID, Kind::bytes, {}, {1, 24}},
    {idConnectionId, kwACTCONN, Kind::bytes, {}, {1, 24}},
    {idQueueManagerUnitOfWork, kwQMURID, Kind::bytes, {}, {1, 24}},
    {idAccountingToken, kwPUBACCT, Kind::bytes, {}, {1, 32}},
    {idDestinationCorrelationId, kwDESTCORL, Kind::bytes, {}, {1, 24}},
    {idSubscriptionId, kwSUBID, Kind::bytes, {}, {1, 24}},
};
// findAttribute halves the table on each step, so a row in the wrong place could make lookups miss
// it or its neighbours. This stops the build instead: putting the row for 4 behind the one for 7
// fails here. Equal identifiers side by side do pass, and then lower_bound reaches only the first
// of them.
static_assert(std::ranges::is_sorted(attributes, {}, &Attribute::id));

}  // namespace

// The complete table in order of identifier, including rows with noWord and the rows whose
// keywords no response carries; a caller that wants only some of them has to filter. The span
// views the constant table itself, so it stays valid for the whole run.
std::span<const Attribute> allAttributes() {
  return attributes;
}

// The result is null for an unknown identifier and otherwise points into the constant table, so
// the caller must not free it and may keep it.
const Attribute* findAttribute(std::int32_t id) {
  // Gives the first row whose identifier is not smaller than the one sought, which need not be
  // equal to it: 35 has no row and leads to the one for 39.
  const auto* found = std::ranges::lower_bound(attributes, id, {}, &Attribute::id);
  // The end must be tested first, since an identifier above the last row leaves nothing to read.
  // The comparison then rejects a mere neighbour, such as 39 for 35.
  return found != std::end(attributes) && found->id == id ? found : nullptr;
}

// Ignores the row's use, so it also returns rows that are only shown or only restrict. In
// chltypeWords kwMQTT gives the row with 10, and the caller has to look at use before taking it as
// input. The first match wins, and null means that the word is not in the table.
const ValueWord* findWord(ValueWords values, Word word) {
  const auto found = std::ranges::find(values, word, &ValueWord::word);
  // Turns the iterator into a pointer to the row in the caller's table, which outlives this call's
  // view of it.
  return found == values.end() ? nullptr : &*found;
}

// The way back from value to word, for output. Rows for typing or restricting are passed over, so
// that 11 in appltypeWords gives kwAPPLTYPE11 and not kwDEF, and 5 in chltypeWords gives null. The
// value must match whole; combined options have to be split by the caller.
const ValueWord* findShownValue(ValueWords values, std::int32_t value) {
  const auto found = std::ranges::find_if(values, [value](const ValueWord& row) {
    // A row with another use does not end the search, so a later row with the same value can still
    // match.
    return row.value == value && (row.use == Use::everywhere || row.use == Use::shown);
  });
  return found == values.end() ? nullptr : &*found;
}

}  // namespace kx
