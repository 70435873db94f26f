// What a C compiler sees of the public headers.
#include <kxclient/kxi.h>
#include <kxclient/kxi_commands.h>
#include <kxclient/kxi_exits.h>
#include <kxclient/kxi_xa.h>

// Gives the C++ tests the C compiler's view of the public headers: the size of the interface
// table, and a sum over the default values of the structures. Both are compared with the C++ view
// in another test, so a difference in layout or in an initialiser shows there.
size_t interfaceTableLengthInC(void) {
  return sizeof(KXIEP);
}

// Starts from every default value and gives the sum of the versions.
int sumOfDefaultVersionsInC(void) {
  // Each macro has to be a valid C initialiser, so one that only C++ accepts already fails to
  // compile here.
  const KXCNO cno = KXCNO_DEFAULT;
  const KXCD cd = KXCD_DEFAULT;
  const KXSCO sco = KXSCO_DEFAULT;
  const KXAIR air = KXAIR_DEFAULT;
  const KXCSP csp = KXCSP_DEFAULT;
  const KXOD od = KXOD_DEFAULT;
  const KXMD md = KXMD_DEFAULT;
  const KXPMO pmo = KXPMO_DEFAULT;
  const KXGMO gmo = KXGMO_DEFAULT;
  const KXSD sd = KXSD_DEFAULT;
  const KXSRO sro = KXSRO_DEFAULT;
  const KXSTS sts = KXSTS_DEFAULT;
  const KXCBD cbd = KXCBD_DEFAULT;
  const KXCTLO ctlo = KXCTLO_DEFAULT;
  const KXBO bo = KXBO_DEFAULT;
  const KXCMHO cmho = KXCMHO_DEFAULT;
  const KXDMHO dmho = KXDMHO_DEFAULT;
  const KXDMPO dmpo = KXDMPO_DEFAULT;
  const KXBMHO bmho = KXBMHO_DEFAULT;
  const KXMHBO mhbo = KXMHBO_DEFAULT;
  const KXSMPO smpo = KXSMPO_DEFAULT;
  const KXIMPO impo = KXIMPO_DEFAULT;
  const KXPD pd = KXPD_DEFAULT;
  const KXCXP cxp = KXCXP_DEFAULT;
  const KXAXP axp = KXAXP_DEFAULT;
  const KXAXC axc = KXAXC_DEFAULT;
  // A structure added above must join this sum, and the expected total in the C++ test changes
  // with it.
  return cno.Version + cd.Version + sco.Version + air.Version + csp.Version + od.Version + md.Version +
         pmo.Version + gmo.Version + sd.Version + sro.Version + sts.Version + cbd.Version + ctlo.Version +
         bo.Version + cmho.Version + dmho.Version + dmpo.Version + bmho.Version + mhbo.Version +
         smpo.Version + impo.Version + pd.Version + cxp.Version + axp.Version + axc.Version;
}
