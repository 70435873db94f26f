#!/usr/bin/env bash
# A message under TLS
source examples/scenes/stage
start_queue_manager ORDERS

# certificate NAME OPTION...: NAME.key and NAME.pem
certificate() {
  openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -days 1 -subj "/O=Cafe/CN=$1" \
    -keyout "$folder/$1.key" -out "$folder/$1.pem" "${@:2}" 2>/dev/null
}
certificate authority
for name in kitchen waiter; do
  certificate $name -CA "$folder/authority.pem" -CAkey "$folder/authority.key" -addext basicConstraints=CA:FALSE
done
(umask 077; openssl rand -hex 24 > "$folder/key.sth")
openssl pkcs12 -export -inkey "$folder/waiter.key" -in "$folder/waiter.pem" -name waiter \
  -certfile "$folder/authority.pem" -passout "file:$folder/key.sth" -out "$folder/key.kdb"
echo "A small authority has signed for the kitchen and the waiter, who has a key repository now."

cat > "$folder/stunnel.conf" <<END
foreground = yes
syslog = no
debug = info
[orders]
accept = 127.0.0.1:0
connect = 127.0.0.1:$port
cert = $folder/kitchen.pem
key = $folder/kitchen.key
CAfile = $folder/authority.pem
verifyChain = yes
END
stunnel "$folder/stunnel.conf" 2> "$folder/stunnel.log" &
tunnel=$!

# The system has chosen the port: it is that of the listening socket which stunnel holds.
listening_port() {
  local sockets
  sockets=$(readlink /proc/$tunnel/fd/* | tr -dc '0-9\n' | paste -sd ' ')
  awk -v own=" $sockets " '$4 == "0A" && index(own, " " $10 " ") { print substr($2, 10) }' /proc/net/tcp
}
until secure_port=$(listening_port); [ -n "$secure_port" ]; do
  kill -0 $tunnel 2>/dev/null || { cat "$folder/stunnel.log"; exit 1; }
  sleep 0.05
done
secure_port=$((16#$secure_port))
echo "stunnel stands before the queue manager on port $secure_port, and asks for the client's certificate."

send() {
  "$programs/secure_message" ORDERS "two coffees, and keep it quiet" "127.0.0.1($secure_port)" "$folder/key" waiter "$1"
}
printf '\nThe partner has to be the kitchen:\n'
send 'CN=kitchen,O=Cafe'

printf '\nThe partner has to be the bank:\n'
if send 'CN=bank'; then exit 1; fi
grep -ho 'ZVT9636.*' "$folder/errors/error.log"
