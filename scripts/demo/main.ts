// What `npm run demo` does: the app on a sample project with a scripted model or, without a display, one turn of it in
// the terminal. Neither needs an account or a key.

import { wantsWindow } from "../desktop/open.ts"
import { chosenLanguage } from "./home.ts"
import en from "./sample/en.ts"
import zh from "./sample/zh.ts"

const args = process.argv.slice(2)
const locale = chosenLanguage()
const sample = locale === "en" ? en : zh

console.error("This is a demo. The model is scripted: it says what was written beforehand. No key is needed.")
if (wantsWindow(args)) {
  const { showWindow } = await import("./window.ts")
  process.exitCode = await showWindow(sample, locale, args)
} else {
  console.error("There is no display for a window, so you see one turn of it here.")
  const { showTurn } = await import("./terminal.ts")
  await showTurn(sample)
}
