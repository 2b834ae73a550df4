// Encrypts the passwords of added servers with the system's key store before they are written to disk.

import { isRecord, parseJson } from "#common/json.ts"
import { write } from "#desktop/shell/log/log.ts"

export interface KeyStore {
  isAvailable: () => Promise<boolean>
  encrypt: (plain: string) => Promise<Buffer>
  decrypt: (sealed: Buffer) => Promise<string>
}

const PREFIX = "sealed:v1:"
const SERVER_LIST_KEYS = new Set(["server", "server.v3"])

export const sealPasswords = (keyStore: KeyStore, key: string, text: string) =>
  replacePasswords(key, text, async (password) => {
    if (password.startsWith(PREFIX) || !(await keyStore.isAvailable())) return password
    return PREFIX + (await keyStore.encrypt(password)).toString("base64")
  })

export const unsealPasswords = (keyStore: KeyStore, key: string, text: string) =>
  replacePasswords(key, text, async (password) => {
    if (!password.startsWith(PREFIX)) return password
    try {
      return await keyStore.decrypt(Buffer.from(password.slice(PREFIX.length), "base64"))
    } catch (error) {
      // The password stays encrypted and is written back unchanged, because the key store may only be locked.
      write("storage", "failed to unseal a server's password", { error }, "warn")
      return password
    }
  })

async function replacePasswords(key: string, text: string, replace: (password: string) => Promise<string>) {
  if (!SERVER_LIST_KEYS.has(key) || !text.includes('"password"')) return text
  const record = parseJson(text)
  const list: unknown = isRecord(record) ? record["list"] : undefined
  if (!Array.isArray(list)) return text
  for (const entry of list.filter(isRecord)) {
    // Older entries consist only of the `http` part.
    const http = isRecord(entry["http"]) ? entry["http"] : entry
    if (typeof http["password"] === "string" && http["password"]) http["password"] = await replace(http["password"])
  }
  return JSON.stringify(record)
}
