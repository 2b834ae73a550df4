// What `npm run demo` does: the app on a sample project with a scripted model or, without a display, one turn of it in
// the terminal. Neither needs an account or a key.

import { wantsWindow } from "../desktop/open.ts"
import { say } from "../texts.mjs"
import { chosenLanguage } from "./home.ts"
import en from "./sample/en.ts"
import zh from "./sample/zh.ts"

const args = process.argv.slice(2)
const locale = chosenLanguage()
const sample = locale === "en" ? en : zh

console.error(say("demo"))
if (wantsWindow(args)) {
  const { showWindow } = await import("./window.ts")
  process.exitCode = await showWindow(sample, locale, args)
} else {
  console.error(say("demoInTerminal"))
  const { showTurn } = await import("./terminal.ts")
  await showTurn(sample)
}
