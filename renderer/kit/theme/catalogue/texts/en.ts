/**
 * Names the themes in English, and by its keys also decides which themes exist and in what order
 * `themeIDs` lists them. An ID is what follows the first 11 characters of a key, so
 * "theme.name.peach" gives "peach", whatever the name shown. Each key must therefore start with
 * "theme.name.".
 */
const texts = {
  "theme.name.mq-2": "Paper and Ink",
  "theme.name.kestrune": "Kestrune",
  "theme.name.snow": "First Snow",
  "theme.name.graphite": "Graphite",
  "theme.name.slate": "Slate",
  "theme.name.mist": "Mist",
  "theme.name.moonlight": "Moonlight",
  "theme.name.glacier": "Glacier",
  "theme.name.ocean": "Ocean",
  "theme.name.cobalt": "Cobalt",
  "theme.name.indigo": "Indigo",
  "theme.name.midnight": "Midnight",
  "theme.name.iris": "Iris",
  "theme.name.wisteria": "Wisteria",
  "theme.name.dusk": "Dusk",
  "theme.name.lotus": "Lotus",
  "theme.name.plum": "Plum",
  "theme.name.peach": "Peach Blossom",
  "theme.name.rouge": "Rouge",
  "theme.name.cinnabar": "Cinnabar",
  "theme.name.coral": "Coral",
  "theme.name.maple": "Maple",
  "theme.name.clay": "Clay",
  "theme.name.dawn": "Dawn",
  "theme.name.walnut": "Walnut",
  "theme.name.amber": "Amber",
  "theme.name.parchment": "Parchment",
  "theme.name.linen": "Linen",
  "theme.name.ginkgo": "Ginkgo",
  "theme.name.tea": "Tea",
  "theme.name.olive": "Olive",
  "theme.name.moss": "Moss",
  "theme.name.bamboo": "Bamboo",
  "theme.name.pine": "Pine",
  "theme.name.mint": "Mint",
  "theme.name.celadon": "Celadon",
  "theme.name.lake": "Lake"
} as const
export default texts

/**
 * Merges the theme names into the interface that the kit's other English texts extend too.
 */
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
