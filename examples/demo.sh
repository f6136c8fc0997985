#!/usr/bin/env bash
# demo.sh FOLDER_OF_THE_PROGRAMS: a gateway, a server and a client, each in a process of its own.
set -euo pipefail
programs=$1
ZOP_TRACE_DIR=$(mktemp -d)
export ZOP_TRACE_DIR
gateway='' server=''
trap 'kill $server $gateway || true; wait; rm -r "$ZOP_TRACE_DIR"' EXIT

exec {from_gateway}< <(exec "$programs/stand_in_gateway")
gateway=$!
read -r port <&"$from_gateway"
echo "A gateway listens on port $port."

exec {from_server}< <(exec "$programs/flight_server" 127.0.0.1 "$port")
server=$!
read -r first_words <&"$from_server"
echo "$first_words"

"$programs/flight_client" 127.0.0.1 "$port"
