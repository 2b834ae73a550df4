// Generates short names that are easy to read out and remember.

const adjectives =
  "brave calm clever cosmic crisp curious eager gentle glowing happy hidden jolly kind lucky mighty misty neon nimble playful proud quick quiet shiny silent stellar sunny swift tidy witty"
const nouns =
  "cabin cactus canyon circuit comet eagle engine falcon forest garden harbor island knight lagoon meadow moon mountain nebula orchid otter panda pixel planet river rocket sailor squid star tiger wizard wolf"

function draw(words: string) {
  const all = words.split(" ")
  return all[Math.floor(Math.random() * all.length)]
}

/**
 * Turns a text into a name for a folder or a git branch. Keeps the letters of all scripts. Returns an empty string if
 * the text has no letters or digits.
 */
const from = (text: string) =>
  [...text.toLowerCase().replaceAll(/[^\p{L}\p{N}]+/gu, "-")].slice(0, 40).join("").replaceAll(/^-|-$/g, "")

export const Slug = { create: () => `${draw(adjectives)}-${draw(nouns)}`, from }
