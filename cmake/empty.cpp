// For targets that are made of other things alone: each needs a source of its own.
