#!/usr/bin/env bash
# environment_table.sh: fails unless the table in include/zop/settings.h has the variables that the
# library reads, all of them and no others.
#
# A variable's name must be found by reading the sources: it stands where a reader is called, or in
# something called variable. A file's own function is a reader too if its first parameter is called
# so. Any other argument fails.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."
readers='getenv|environment|environment_text|zop_getenv|zop_getenv_number|ParamGet'

# Where the readers themselves are, and where a command names a variable.
any_name='^src/(platform/(posix_)?process|text/system_names|core/environment_cache|api/program_start)\.'

# What a file gives to readers or calls variable, a line each.
arguments_in() {
  local own
  own=$(grep -oP '\w+(?=\(const (char|VEM_UC)\* variable\b)' "$1" | paste -sd '|') || true
  grep -ozP "\b($readers${own:+|$own})\(\s*(?!const )\K(u?\"[^\"]*\"|[^,)]+)" "$1" | tr '\0' '\n'
  grep -oiP 'variable(\[\])? = \Ku?"[^"]*"' "$1" || true
}

names_read() {
  local file argument
  while read -r file; do
    while read -r argument; do
      case $argument in
        *\"*\") argument=${argument#*\"} argument=${argument%\"} && echo "${argument//\//_}" ;;
        '(u"qap/" + key16') printf 'qap_%s\n' gssapi_lib data_protection_{max,min,use} ;;
        *[vV]ariable) ;;
        *) [[ $file =~ $any_name ]] || echo "$file:$argument" ;;
      esac
    done < <(arguments_in "$file")
  done < <(grep -rlP "\b($readers)\(" src --include='*.h' --include='*.cpp' |
    grep -vE '_(test|fuzz|bench)\.cpp$|/test_')
}

names_told() {
  sed -n '/---- The environment/,$p' include/zop/settings.h | grep -oP '^ \*   \K\w+'
}

diff --label 'told in settings.h' --label 'read by the sources' -u0 \
  <(names_told | sort) <(names_read | sort -u)
