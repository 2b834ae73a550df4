// Runs the scripts of the folder "injected" in web pages, and adds its style sheets.

import { readFileSync } from "node:fs"
import type { WebContents } from "electron"
import type { InjectedScripts, StyleSheet } from "#desktop/workbench/injected/contract.ts"
import { evaluateInWorld, type World } from "#desktop/workbench/view/protocol.ts"

type Name = keyof InjectedScripts

const texts = new Map<string, string>()

export function runInWorld<Script extends Name>(
  page: WebContents,
  world: World,
  name: Script,
  ...values: Parameters<InjectedScripts[Script]>
): Promise<ReturnType<InjectedScripts[Script]>> {
  return evaluateInWorld(page, world, injectedCode(name, ...values))
}

/** Returns the script and its call as one expression, without global variables. */
export function injectedCode<Script extends Name>(name: Script, ...values: Parameters<InjectedScripts[Script]>) {
  return `(() => {${readBuiltFile(`${name}.js`)}\nreturn run(...${JSON.stringify(values)})})()`
}

/** Must be called after each load, because the styles are lost with the document. */
export const insertStyles = (page: WebContents, name: StyleSheet) => page.insertCSS(readBuiltFile(`${name}.css`))

/** In the build, these files are in a folder beside the bundle. */
function readBuiltFile(name: string) {
  const text = texts.get(name) ?? readFileSync(new URL(`injected/${name}`, import.meta.url), "utf8")
  texts.set(name, text)
  return text
}
