# The messages of calls_bench.cpp for Cap'n Proto.
@0xd3a1f6c2b4e59078;
using Cxx = import "/capnp/c++.capnp";
$Cxx.namespace("capn");

struct Order {
  function @0 :Text;
  customer @1 :Text;
  material @2 :Text;
  plant @3 :Text;
  currency @4 :Text;
  delivery @5 :Text;
  quantity @6 :Int32;
  position @7 :Int32;
  priority @8 :Int32;
  price @9 :Float64;
  weight @10 :Float64;
}

struct Item {
  customer @0 :Text;
  material @1 :Text;
  plant @2 :Text;
  currency @3 :Text;
  delivery @4 :Text;
  unit @5 :Text;
  quantity @6 :Int32;
  position @7 :Int32;
  priority @8 :Int32;
  stock @9 :Int32;
  batch @10 :Int32;
  cents @11 :Int32;
}

struct Items {
  function @0 :Text;
  items @1 :List(Item);
}
