/**
 * Defines the English text of the debug bar and adds its key to the shared `Texts` interface.
 */
const texts = { "debugBar.na": "n/a" } as const
export default texts
declare module "#renderer/kit/language/texts.ts" {
  interface Texts extends Readonly<typeof texts> {}
}
