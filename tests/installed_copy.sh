#!/usr/bin/env bash
# installed_copy.sh BUILD_FOLDER C_COMPILER: installs the library into a folder of its own, builds the
# first program of the README against that copy, as C and as C++, and runs it. Then the same through
# CMake's find_package.
set -euo pipefail
source=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
build=$1 compiler=$2
folder=$(mktemp -d)
export ZOP_TRACE_DIR=$folder
gateway='' server=''
trap 'kill $server $gateway || true; wait; rm -r "$folder"' EXIT

cmake --install "$build" --prefix "$folder/copy" >"$folder/install.log"
PKG_CONFIG_PATH=$(dirname "$(find "$folder/copy" -name zop.pc)")
export PKG_CONFIG_PATH
LD_LIBRARY_PATH=$(pkg-config --variable=libdir zop)
export LD_LIBRARY_PATH

exec {from_gateway}< <(exec "$build/bin/stand_in_gateway")
gateway=$!
read -r port <&"$from_gateway"
exec {from_server}< <(exec "$build/bin/flight_server" 127.0.0.1 "$port")
server=$!
read -r _ <&"$from_server"

sed -n '/^```c$/,/^```$/{/^```/d;p}' "$source/README.md" | sed "s/GWSERV=3300/GWSERV=$port/" \
  >"$folder/program.c"
read -ra flags < <(pkg-config --cflags --libs zop)
for standard in c11 c++17; do
  "$compiler" -x "${standard//[0-9]/}" "-std=$standard" -Wall -Wextra -pedantic -Werror \
    "$folder/program.c" -x none "${flags[@]}" -o "$folder/program"
  echo "$standard: $("$folder/program")"
done

cat >"$folder/CMakeLists.txt" <<'CMAKE'
cmake_minimum_required(VERSION 3.25)
project(user LANGUAGES C)
find_package(zop 3 REQUIRED)
add_executable(user program.c)
target_link_libraries(user zop)
CMAKE
cmake -S "$folder" -B "$folder/build" -DCMAKE_PREFIX_PATH="$folder/copy" >"$folder/configure.log"
cmake --build "$folder/build" >"$folder/build.log"
echo "find_package: $("$folder/build/user")"
