// Short names that a person can read out and remember.

const adjectives =
  "amber brave bright calm clear clever cosy curious early fair gentle golden happy honest kind lively lucky mellow merry misty nimble patient proud quiet silver steady sunny warm wise"
const nouns =
  "acorn anchor atlas bamboo beacon birch brook canyon cedar comet compass crane dune falcon fern harbor heron island lantern lotus maple meadow orchid otter pebble plum river sparrow summit tide willow"

const draw = (words: string) => {
  const all = words.split(" ")
  return all[Math.floor(Math.random() * all.length)]
}

/** Fit for a folder and a branch. Chinese stays Chinese; a text without letters or digits gives the empty slug. */
const from = (text: string) =>
  [...text.toLowerCase().replaceAll(/[^\p{L}\p{N}]+/gu, "-")].slice(0, 40).join("").replaceAll(/^-|-$/g, "")

export const Slug = { create: () => `${draw(adjectives)}-${draw(nouns)}`, from }
