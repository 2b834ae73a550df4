// What `npm run demo` does: the app on a sample project with a scripted model or, without a display, one turn of it in
// the terminal. Neither needs an account or a key.

import { chosenLanguage } from "#scripts/demo/home.ts"
import en from "#scripts/demo/sample/en.ts"
import zh from "#scripts/demo/sample/zh.ts"
import { wantsWindow } from "#scripts/desktop/open.ts"
import { say } from "../texts.mjs"

const args = process.argv.slice(2)
const locale = chosenLanguage()
const sample = locale === "en" ? en : zh

console.error(say("demo"))
if (wantsWindow(args)) {
  const { showWindow } = await import("#scripts/demo/window.ts")
  process.exitCode = await showWindow(sample, locale, args)
} else {
  console.error(say("demoInTerminal"))
  const { showTurn } = await import("#scripts/demo/terminal.ts")
  await showTurn(sample)
}
