// The two tables that WSL prints. Their headings and states are in the language of Windows.

import type { InstalledDistro, OnlineDistro } from "#common/bridge/wsl.ts"

export const parseInstalledDistros = (text: string): InstalledDistro[] =>
  text.split(/\r?\n/).flatMap((line) => {
    const [, mark, name, version] = /^\s*(\*)?\s*(.*?)\s{2,}\S+(?: \S+)*\s+(\d+)\s*$/.exec(line) ?? []
    if (!name || isHeading(name)) return []
    return { name, version: Number(version), isDefault: mark === "*" }
  })

/** Sentences stand above the table. */
export const parseOnlineDistros = (text: string): OnlineDistro[] =>
  text.split(/\r?\n/).flatMap((line) => {
    const [, name, label] = /^([\w.-]+)\s{2,}(.+)$/.exec(line.trim()) ?? []
    return name && label && !isHeading(name) ? { name, label } : []
  })

const isHeading = (name: string) => name.toLowerCase() === "name"
