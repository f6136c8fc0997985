// The product is made of the rooms' objects alone; a shared library needs a source of its own.
