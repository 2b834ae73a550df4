// Brings the scripts and style sheets of the folder "injected" into the pages of the web products.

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

/** One expression, which leaves no global behind. */
export function injectedCode<Script extends Name>(name: Script, ...values: Parameters<InjectedScripts[Script]>) {
  return `(() => {${builtText(`${name}.js`)}\nreturn run(...${JSON.stringify(values)})})()`
}

/** Lasts as long as the document, so it is called after every finished load. */
export const insertStyles = (page: WebContents, name: StyleSheet) => page.insertCSS(builtText(`${name}.css`))

/** The build lays these texts beside the bundle in which this file ends up. */
function builtText(name: string) {
  const text = texts.get(name) ?? readFileSync(new URL(`injected/${name}`, import.meta.url), "utf8")
  texts.set(name, text)
  return text
}
