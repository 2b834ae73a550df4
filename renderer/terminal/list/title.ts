// Default titles are stored in English and shown in the language of the interface.

import type { Translator } from "#renderer/kit/language/texts.ts"

/** Earlier versions stored the translated title. */
const DEFAULT_NAMES = ["Terminal", "محطة طرفية", "Терминал", "ターミナル", "터미널", "เทอร์มินัล", "终端", "終端機"]
const MAX_NUMBER_IN_TITLE = 20

export const defaultTitle = (number: number) => `Terminal ${number}`

const isDefaultTitle = (title: string, number: number) =>
  number > 0 && DEFAULT_NAMES.some((name) => title === `${name} ${number}`)

export function titleNumber(title: string) {
  const number = Number(/\d+$/.exec(title)?.[0])
  return number <= MAX_NUMBER_IN_TITLE && isDefaultTitle(title, number) ? number : undefined
}

export function terminalTabLabel(entry: { title: string; titleNumber: number }, t: Translator["t"]) {
  if (entry.title && !isDefaultTitle(entry.title, entry.titleNumber)) return entry.title
  return entry.titleNumber > 0 ? t("terminal.title.numbered", { number: entry.titleNumber }) : t("terminal.title")
}
