// Whole calls in memory, client and server on one thread, beside the same data as messages of
// Protocol Buffers and Cap'n Proto (calls.proto, calls.capnp). Everybody's bytes pass through the
// same wire. The other two carry their texts in 8 bits, and no names.

#include <benchmark/benchmark.h>
#include <capnp/message.h>
#include <capnp/serialize.h>
#include <malloc.h>

#include "call/test_call_values.h"
#include "calls.capnp.h"
#include "calls.pb.h"
#include "calls_in_memory.h"
#include "compare.h"

namespace {

constexpr i32 kLines = 100'000;

using bench::Connection, bench::require, bench::wire;

struct : kj::OutputStream {
  void write(const void* bytes, std::size_t length) override { wire.write(bytes, length); }
} stream_into_wire;
std::vector<capnp::word> arrived(kLines * 25);

Connection connect() {
  ZopOpenInfo info = unicode_open_info();
  info.delta_off = u'X';  // or the table would travel only once
  return bench::connect(info);
}

void transfer(const google::protobuf::MessageLite& from, google::protobuf::MessageLite& to) {
  static std::string bytes;
  from.SerializeToString(&bytes);
  wire.write(bytes.data(), bytes.size());
  require(to.ParseFromArray(arrived.data(), wire.read(arrived.data(), bytes.size())));
}

kj::ArrayPtr<const capnp::word> transfer(capnp::MessageBuilder& message) {
  capnp::writeMessage(stream_into_wire, message);
  return {arrived.data(), wire.read(arrived.data(), SIZE_MAX) / sizeof(capnp::word)};
}

template <class Unit, std::size_t N>
void set(Unit (&field)[N], std::string_view text) {
  std::fill(std::copy_n(text.begin(), std::min(N, text.size()), field), field + N, ' ');
}
template <std::size_t N>
void get(char (&field)[N], capnp::Text::Reader text) {
  set(field, std::string_view(text.begin(), text.size()));
}
template <std::size_t N>
void put(capnp::Text::Builder field, const char (&text)[N]) {
  std::memcpy(field.begin(), text, N);
}

// ---- Ten parameters there, and the same ten back, from variables to variables -------------------

template <class Unit>
struct Order {
  Unit customer[10], material[18], plant[4], currency[3], delivery[8];
  i32 quantity, position, priority;
  double price, weight;

  static Order example() {
    Order order = {.quantity = 1200, .position = 10, .priority = 2, .price = 9.95, .weight = 0.75};
    set(order.customer, "0000104711");
    set(order.material, "BOLT-M8X40-ZINC-01");
    set(order.plant, "1000");
    set(order.currency, "EUR");
    set(order.delivery, "20240229");
    return order;
  }
};

struct OrderParameters : Order<VEM_UC> {
  const ZOP_PARAMETER all[11] = {ZOP_PARAM(u"CUSTOMER", ZOPTYPE_CHAR, customer),
                                 ZOP_PARAM(u"MATERIAL", ZOPTYPE_CHAR, material),
                                 ZOP_PARAM(u"PLANT", ZOPTYPE_CHAR, plant),
                                 ZOP_PARAM(u"CURRENCY", ZOPTYPE_CHAR, currency),
                                 ZOP_PARAM(u"DELIVERY", ZOPTYPE_DATE, delivery),
                                 ZOP_PARAM(u"QUANTITY", ZOPTYPE_INT, quantity),
                                 ZOP_PARAM(u"POSITION", ZOPTYPE_INT, position),
                                 ZOP_PARAM(u"PRIORITY", ZOPTYPE_INT, priority),
                                 ZOP_PARAM(u"PRICE", ZOPTYPE_FLOAT, price),
                                 ZOP_PARAM(u"WEIGHT", ZOPTYPE_FLOAT, weight),
                                 ZOP_PARAM_END};
};

[[gnu::noipa]] void order_as_call(Connection c) {
  static OrderParameters sent{Order<VEM_UC>::example()}, served{}, received{};
  VEM_UC name[ZOP_NAME_UNITS];
  received.quantity = 0;
  require(ZopCallU(c.client, u"Z_ORDER", sent.all, nullptr) == ZOP_OK &&
          ZopGetNameU(c.server, name) == ZOP_OK &&
          ZopGetDataU(c.server, served.all, nullptr) == ZOP_OK &&
          ZopSendDataU(c.server, served.all, nullptr) == ZOP_OK &&
          ZopReceiveU(c.client, received.all, nullptr, nullptr) == ZOP_OK &&
          received.quantity == sent.quantity);
}

void by_protocol_buffers(const Order<char>& from, Order<char>& to) {
  static proto::Order out, in;
  out.set_function("Z_ORDER");
  out.mutable_customer()->assign(from.customer, sizeof from.customer);
  out.mutable_material()->assign(from.material, sizeof from.material);
  out.mutable_plant()->assign(from.plant, sizeof from.plant);
  out.mutable_currency()->assign(from.currency, sizeof from.currency);
  out.mutable_delivery()->assign(from.delivery, sizeof from.delivery);
  out.set_quantity(from.quantity);
  out.set_position(from.position);
  out.set_priority(from.priority);
  out.set_price(from.price);
  out.set_weight(from.weight);
  transfer(out, in);
  set(to.customer, in.customer());
  set(to.material, in.material());
  set(to.plant, in.plant());
  set(to.currency, in.currency());
  set(to.delivery, in.delivery());
  to.quantity = in.quantity();
  to.position = in.position();
  to.priority = in.priority();
  to.price = in.price();
  to.weight = in.weight();
}

void by_capn_proto(const Order<char>& from, Order<char>& to) {
  static capnp::word space[64];
  capnp::MallocMessageBuilder message(space);
  auto out = message.initRoot<capn::Order>();
  out.setFunction("Z_ORDER");
  put(out.initCustomer(sizeof from.customer), from.customer);
  put(out.initMaterial(sizeof from.material), from.material);
  put(out.initPlant(sizeof from.plant), from.plant);
  put(out.initCurrency(sizeof from.currency), from.currency);
  put(out.initDelivery(sizeof from.delivery), from.delivery);
  out.setQuantity(from.quantity);
  out.setPosition(from.position);
  out.setPriority(from.priority);
  out.setPrice(from.price);
  out.setWeight(from.weight);
  capnp::FlatArrayMessageReader reader(transfer(message));
  const auto in = reader.getRoot<capn::Order>();
  get(to.customer, in.getCustomer());
  get(to.material, in.getMaterial());
  get(to.plant, in.getPlant());
  get(to.currency, in.getCurrency());
  get(to.delivery, in.getDelivery());
  to.quantity = in.getQuantity();
  to.position = in.getPosition();
  to.priority = in.getPriority();
  to.price = in.getPrice();
  to.weight = in.getWeight();
}

[[gnu::noipa]] void order_as_messages(void (*send)(const Order<char>&, Order<char>&)) {
  static const Order<char> sent = Order<char>::example();
  Order<char> served, received;
  send(sent, served);
  send(served, received);
  require(received.quantity == sent.quantity);
  benchmark::DoNotOptimize(received);
}

// ---- Many parameters, which must not cost more than as many in small calls ----------------------

class Numbers {
 public:
  explicit Numbers(u32 count) : names_(count), values_(count) {
    for (u32 n = 0; n < count; ++n) {
      names_[n] = u"NUMBER_0000";
      for (u32 at = 10, rest = n; rest != 0; rest /= 10) names_[n][at--] = u'0' + rest % 10;
      all_.push_back({names_[n].c_str(), 11, ZOPTYPE_INT, 4, &values_[n]});
    }
    all_.push_back(ZOP_PARAM_END);
  }
  [[gnu::noipa]] void as_call(Connection c) const {
    VEM_UC name[ZOP_NAME_UNITS];
    require(ZopCallU(c.client, u"Z_NUMBERS", all_.data(), nullptr) == ZOP_OK &&
            ZopGetNameU(c.server, name) == ZOP_OK &&
            ZopGetDataU(c.server, all_.data(), nullptr) == ZOP_OK &&
            ZopSendDataU(c.server, nullptr, nullptr) == ZOP_OK &&
            ZopReceiveU(c.client, nullptr, nullptr, nullptr) == ZOP_OK);
  }

 private:
  std::vector<std::u16string> names_;
  std::vector<i32> values_;
  std::vector<ZOP_PARAMETER> all_;
};

void compare_growth(Connection connection) {
  const Numbers few(30), many(3'000);
  bench::compare(
      "call with 3,000 parameters", [&] { many.as_call(connection); }, "100 calls with 30",
      [&] {
        for (int n = 0; n < 100; ++n) few.as_call(connection);
      });
}

// ---- A table that is ready on one side, and is ready to be read on the other --------------------

struct Item {
  VEM_UC customer[10], material[12], plant[4], currency[3], delivery[8], unit[1];
  i32 quantity, position, priority, stock, batch, cents;
};
static_assert(sizeof(Item) == 100);

class Items {
 public:
  Items() {
    auto listed = capn_.initRoot<capn::Items>().initItems(kLines);
    for (i32 n = 0; n < kLines; ++n) add(n, listed[n]);
  }

  [[gnu::noipa]] void as_call(Connection c) const {
    ZOP_TABLE sent[] = {ZOP_TABLE_PARAM(u"ITEMS", type_, sizeof(Item), table_.get()),
                        ZOP_TABLE_END};
    ZOP_TABLE served[] = {ZOP_TABLE_PARAM(u"ITEMS", type_, sizeof(Item), nullptr), ZOP_TABLE_END};
    VEM_UC name[ZOP_NAME_UNITS];
    require(ZopCallU(c.client, u"Z_ITEMS", nullptr, sent) == ZOP_OK &&
            ZopGetNameU(c.server, name) == ZOP_OK &&
            ZopGetDataU(c.server, nullptr, served) == ZOP_OK &&
            static_cast<Item*>(ItGetLineU(served[0].ithandle, kLines))->position == kLines - 1);
    ItDeleteU(served[0].ithandle);
    require(ZopSendDataU(c.server, nullptr, nullptr) == ZOP_OK &&
            ZopReceiveU(c.client, nullptr, nullptr, nullptr) == ZOP_OK);
  }

  [[gnu::noipa]] void by_protocol_buffers() const {
    static proto::Items in;  // keeps its memory
    transfer(proto_, in);
    require(in.items(kLines - 1).position() == kLines - 1);
  }

  // It checks a message only as far as that is read, so the size of the whole is asked for.
  void by_capn_proto() {
    capnp::FlatArrayMessageReader reader(transfer(capn_));
    const auto in = reader.getRoot<capn::Items>();
    require(in.totalSize().wordCount != 0 && in.getItems()[kLines - 1].getPosition() == kLines - 1);
  }

 private:
  void add(i32 n, capn::Item::Builder c) {
    const std::string customer = std::to_string(1'000'000'000 + n % 977);
    const std::string material = "BOLT-" + std::to_string(n);
    Item& z = *static_cast<Item*>(ItAppLineU(table_.get()));
    proto::Item& p = *proto_.add_items();
    // clang-format off
    set(z.customer, customer);    p.set_customer(customer);    c.setCustomer(customer);
    set(z.material, material);    p.set_material(material);    c.setMaterial(material);
    set(z.plant, "1000");         p.set_plant("1000");         c.setPlant("1000");
    set(z.currency, "EUR");       p.set_currency("EUR");       c.setCurrency("EUR");
    set(z.delivery, "20240229");  p.set_delivery("20240229");  c.setDelivery("20240229");
    set(z.unit, "P");             p.set_unit("P");             c.setUnit("P");
    z.quantity = n % 500;         p.set_quantity(z.quantity);  c.setQuantity(z.quantity);
    z.position = n;               p.set_position(z.position);  c.setPosition(z.position);
    z.priority = n % 3;           p.set_priority(z.priority);  c.setPriority(z.priority);
    z.stock = n * 7 % 9000;       p.set_stock(z.stock);        c.setStock(z.stock);
    z.batch = n / 100;            p.set_batch(z.batch);        c.setBatch(z.batch);
    z.cents = n * 13 % 99999;     p.set_cents(z.cents);        c.setCents(z.cents);
    // clang-format on
  }

  static constexpr ZOP_TYPE_ELEMENT kFields[] = {
      {u"CUSTOMER", ZOPTYPE_CHAR, 20}, {u"MATERIAL", ZOPTYPE_CHAR, 24},
      {u"PLANT", ZOPTYPE_CHAR, 8},     {u"CURRENCY", ZOPTYPE_CHAR, 6},
      {u"DELIVERY", ZOPTYPE_DATE, 16}, {u"UNIT", ZOPTYPE_CHAR, 2},
      {u"QUANTITY", ZOPTYPE_INT, 4},   {u"POSITION", ZOPTYPE_INT, 4},
      {u"PRIORITY", ZOPTYPE_INT, 4},   {u"STOCK", ZOPTYPE_INT, 4},
      {u"BATCH", ZOPTYPE_INT, 4},      {u"CENTS", ZOPTYPE_INT, 4}};
  const ZOP_TYPEHANDLE type_ = install_structure(kFields);
  const OwnedTable table_{ItCreateU(u"ITEMS", sizeof(Item), 0, 0)};
  proto::Items proto_;
  capnp::MallocMessageBuilder capn_;
};

}  // namespace

int main() {
  const Connection connection = connect();
  const char* what = "call with 10 parameters, and its reply";
  const auto order = [&] { order_as_call(connection); };
  bench::compare(what, order, "Protocol Buffers", [] { order_as_messages(by_protocol_buffers); });
  bench::compare(what, order, "Cap'n Proto", [] { order_as_messages(by_capn_proto); });
  compare_growth(connection);

  Items items;
  const auto table = [&] { items.as_call(connection); };
  bench::compare("100,000 lines, compressed as by default", table, "Protocol Buffers, plain",
                 [&] { items.by_protocol_buffers(); });
  zop_get_cntl(connection.client)->no_compression = true;
  bench::compare("100,000 lines, plain, into fresh pages", table, "Protocol Buffers",
                 [&] { items.by_protocol_buffers(); });

  // The other two read into memory that they keep. Our table is new in each call, and the C library
  // gives its pages back to the system in between, unless it is told not to.
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  mallopt(M_MMAP_THRESHOLD, 1 << 25);
  what = "100,000 lines, plain, the heap keeps pages";
  bench::compare(what, table, "Protocol Buffers", [&] { items.by_protocol_buffers(); });
  bench::compare(what, table, "Cap'n Proto", [&] { items.by_capn_proto(); });
}
