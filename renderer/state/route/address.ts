// Builds and parses the addresses of conversations and drafts.

import { base64Encode, decode64 } from "#renderer/platform/base64.ts"

export type LayoutRoute =
  | { type: "home" }
  | { type: "draft"; draftID: string }
  | { type: "session"; sessionId: string; server?: string }
  /** The three s are part of the name. */
  | { type: "dir-new-sesssion"; dir: string; dirBase64: string }

export const sessionHref = (server: string, sessionID: string) => `/server/${base64Encode(server)}/session/${sessionID}`

export const legacySessionHref = (directory: string, sessionID: string) =>
  `/${base64Encode(directory)}/session/${sessionID}`

export const draftHref = (draftID: string) => `/new-session?draftId=${encodeURIComponent(draftID)}`

/** The start page, which moves the draft to the selected server and opens it. */
export const continueDraftHref = (draftID: string) => `/?draftId=${encodeURIComponent(draftID)}`

/** The address for a new session in a directory, or for a draft. */
export const legacyNewSessionHref = (directory: string, draftID?: string) =>
  `/${base64Encode(directory)}/session${draftID ? `?draftId=${encodeURIComponent(draftID)}` : ""}`

/**
 * Decodes a base64 segment. Many ordinary words are valid base64 too, so the result must encode to the same segment
 * again.
 */
export function decodeSegment(segment: string | undefined) {
  const text = decode64(segment)
  return text && base64Encode(text) === segment ? text : undefined
}

/** Parses a whole address, with or without its origin. */
export function routeOf(address: string) {
  const { pathname, search } = new URL(address, "http://localhost")
  return currentRoute(pathname, search)
}

export function currentRoute(pathname: string, search: string): LayoutRoute {
  const [first = "", second, third, fourth] = pathname.split("/").filter(Boolean)
  const draftID = new URLSearchParams(search).get("draftId")
  if (first === "new-session") return draftID ? { type: "draft", draftID } : { type: "home" }
  if (first === "server") {
    const server = decodeSegment(second)
    return server && third === "session" && fourth ? { type: "session", sessionId: fourth, server } : { type: "home" }
  }
  const dir = decodeSegment(first)
  if (!dir || second !== "session") return { type: "home" }
  if (third) return { type: "session", sessionId: third }
  return draftID ? { type: "draft", draftID } : { type: "dir-new-sesssion", dir, dirBase64: first }
}
