// Determines from the server's acknowledgements whether everything typed on this page is stored.

import { createSignal } from "solid-js"
import { isRecord, parseJson } from "#common/json.ts"
import { type Acknowledgement, ACKNOWLEDGEMENT_TYPE } from "#common/latex/collaboration.ts"

interface UnconfirmedText {
  text: string
  hash?: Promise<string>
}

/** An acknowledgement is only a few changes late. */
const MAX_UNCONFIRMED_TEXTS = 50

export function createReceipts() {
  const [isSaved, setSaved] = createSignal(true)
  const [storedHash, setStoredHash] = createSignal<string>()
  let lastHash: string | undefined
  /** All texts since the user's last edit. Each contains that edit, so it is saved once any of them is stored. */
  let unconfirmed: UnconfirmedText[] = []

  function markUnsaved(text: string) {
    unconfirmed = [{ text }]
    setSaved(false)
  }

  async function checkHash() {
    const texts = unconfirmed
    const hash = storedHash()
    if (isSaved() || hash === undefined) return
    const hashes = await Promise.all(texts.map((entry) => (entry.hash ??= contentHash(entry.text))))
    if (texts !== unconfirmed || storedHash() === undefined || !hashes.includes(hash)) return
    unconfirmed = []
    setSaved(true)
  }

  return {
    isSaved,
    storedHash,
    /** The hash of the last text that could be stored. Unlike `storedHash`, it is kept when storing fails. */
    lastStoredHash: () => lastHash,
    checkHash,
    /** Computes no hash, because it runs for every key press. */
    edited: markUnsaved,

    /** Compares again, because an acknowledgement can arrive before its change. */
    received(text: string) {
      if (isSaved()) return
      if (unconfirmed.push({ text }) > MAX_UNCONFIRMED_TEXTS) unconfirmed.shift()
      void checkHash()
    },

    stored(hash: string) {
      setStoredHash((lastHash = hash))
      void checkHash()
    },

    /** The visible text is not stored, no matter who has typed it. */
    notStored(text: string) {
      setStoredHash(undefined)
      markUnsaved(text)
    }
  }
}

/** Returns undefined for other messages. */
export function readAcknowledgement(payload: string): Acknowledgement | undefined {
  const message = parseJson(payload)
  if (!isRecord(message) || message["type"] !== ACKNOWLEDGEMENT_TYPE) return undefined
  const text = (name: string) => (typeof message[name] === "string" ? message[name] : "")
  return message["ok"] === true ? { ok: true, content_hash: text("content_hash") } : { ok: false, error: text("error") }
}

export async function contentHash(text: string) {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text))
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("")
}
