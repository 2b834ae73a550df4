// Keeps the content of long files out of the request that a provider's package writes as JSON. It writes a short text in
// place of each file, and the bytes follow when the request is sent. Escaping and encoding a hundred pictures for every
// prompt would block all other requests for seconds.

import { randomBytes } from "node:crypto"
import type { LanguageModelV4FilePart, LanguageModelV4Message } from "@ai-sdk/provider"
import { LONG_DATA_URL_LENGTH } from "#common/limits.ts"

type FileData = LanguageModelV4FilePart["data"]

/** Random, so that no text of a conversation contains it. Like the content itself, it consists of base64 digits. */
const mark = randomBytes(24).toString("hex")
const placeholders = new RegExp(`${mark}x(\\d+)x`, "g")
/** The base64 texts of requests that have not ended, by number. */
const withheldTexts = new Map<string, string>()
let lastNumber = 0

/** Call `release` once the request has ended. */
export function withholdFiles(messages: readonly LanguageModelV4Message[]) {
  const numbers: string[] = []

  function withhold<Part extends { readonly type: string }>(part: Part): Part {
    if (!isFile(part) || part.data.type !== "data" || typeof part.data.data !== "string") return part
    if (part.data.data.length < LONG_DATA_URL_LENGTH) return part
    const number = `${++lastNumber}`
    numbers.push(number)
    withheldTexts.set(number, part.data.data)
    return { ...part, data: { type: "data", data: `${mark}x${number}x` } }
  }

  const prompt = messages.map((message): LanguageModelV4Message => {
    if (message.role === "user") return { ...message, content: message.content.map(withhold) }
    if (message.role !== "tool") return message
    const content = message.content.map((part) => {
      if (part.type !== "tool-result" || part.output.type !== "content") return part
      return { ...part, output: { ...part.output, value: part.output.value.map(withhold) } }
    })
    return { ...message, content }
  })
  return { prompt, release: () => numbers.forEach((number) => withheldTexts.delete(number)) }
}

const isFile = (part: { readonly type: string }): part is { readonly type: "file"; readonly data: FileData } =>
  part.type === "file"

export const hasWithheldFiles = (body: unknown): body is string => typeof body === "string" && body.includes(mark)

/** For a fetch function of a plugin, which may read the request. */
export const withFiles = (body: string) => body.replaceAll(placeholders, (_, number: string) => withheldText(number))

/** Unlike a text, a blob is sent piece by piece, so other requests get their turn. */
export function blobWithFiles(body: string) {
  const pieces: (string | Buffer<ArrayBuffer>)[] = []
  let end = 0
  for (const { 0: placeholder, 1: number = "", index } of body.matchAll(placeholders)) {
    // Base64 digits need no encoding.
    pieces.push(body.slice(end, index), Buffer.from(withheldText(number), "latin1"))
    end = index + placeholder.length
  }
  return new Blob([...pieces, body.slice(end)])
}

function withheldText(number: string) {
  const text = withheldTexts.get(number)
  if (text === undefined) throw new Error("A request was sent after its files had been released")
  return text
}
