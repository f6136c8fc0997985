#!/usr/bin/env bash
# installed_copy.sh BUILD_FOLDER CONFIGURATION FOLDER_OF_THE_PROGRAMS C_COMPILER: installs the library
# into a folder of its own, builds the program of the README and the examples of the headers against
# that copy, as C and as C++, and runs them. Then the README's program again through CMake's
# find_package.
set -euo pipefail
source=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)
build=$1 configuration=$2 programs=$3 compiler=$4
folder=$(mktemp -d)
export ZOP_TRACE_DIR=$folder
gateway='' server='' examples=''
trap 'kill $examples $server $gateway || true; wait; rm -r "$folder"' EXIT

cmake --install "$build" --config "$configuration" --prefix "$folder/copy" >"$folder/install.log"
PKG_CONFIG_PATH=$(dirname "$(find "$folder/copy" -name zop.pc)")
export PKG_CONFIG_PATH
LD_LIBRARY_PATH=$(pkg-config --variable=libdir zop)
export LD_LIBRARY_PATH

exec {from_gateway}< <(exec "$programs/stand_in_gateway")
gateway=$!
read -r port <&"$from_gateway"
exec {from_server}< <(exec "$programs/flight_server" 127.0.0.1 "$port")
server=$!
read -r _ <&"$from_server"

# The second example of client.h becomes the file client.h.2.
for header in "$source"/include/zop/*.h; do
  awk -v file="$folder/${header##*/}" '
    /^ \*     [^ ]/ && !inside { inside = 1; ++count }
    /^ \*     / && inside { print substr($0, 8) >(file "." count); next }
    !/^ \*$/ { inside = 0 }' "$header"
done
# Those that are code. metadata.h needs a generated header, and has structure_header_test.cpp.
cp "$source/tests/header_examples.c" "$folder/examples.c"
for file in $(cd "$folder" && grep -l ';$' -- *.h.*); do
  [ "$file" = metadata.h.1 ] || grep -q "\"$file\"" "$folder/examples.c" ||
    { echo "header_examples.c lacks $file"; exit 1; }
done
sed -n '/^```c$/,/^```$/{/^```/d;p}' "$source/README.md" >"$folder/program.c"
sed -i "s/GWSERV=3300/GWSERV=$port/; s/GWHOST=host/GWHOST=127.0.0.1/
        s/-g gateway.example -x vemgw00/-g 127.0.0.1 -x $port/" "$folder"/*.c "$folder"/*.h.*

read -ra flags < <(pkg-config --cflags --libs zop)
ZOP_INI=$(grep -l '^DEST=ADDER' "$folder"/client.h.*)
export ZOP_INI
for standard in c11 c++17; do
  compile=("$compiler" -x "${standard//[0-9]/}" "-std=$standard" -Wall -Wextra -pedantic -Werror)
  "${compile[@]}" "$folder/program.c" "${flags[@]}" -o "$folder/program"
  "${compile[@]}" "$folder/examples.c" "${flags[@]}" -o "$folder/examples"
  echo "$standard: $("$folder/program")"

  "$folder/examples" serve >"$folder/served" &
  examples=$!
  for ((tries = 1;; ++tries)); do  # until its server has registered
    "$folder/examples" >"$folder/said" && break
    ((tries < 100)) || { cat "$folder/said"; exit 1; }
    sleep 0.1
  done
  kill "$examples"
done
examples=''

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
