import { createContext, useContext } from "solid-js"
import type { CitationSource } from "#renderer/review/citation/source.ts"

const none: readonly CitationSource[] = []

/** The sources that a text part may cite, by the part's id. Outside a conversation there are none. */
export const Citations = createContext<(partID: string) => readonly CitationSource[]>(() => none)

export const useCitations = () => useContext(Citations)

/** Shows a source beside the conversation. False leaves it to the chip's own card. */
export const CitationOpener = createContext<(source: CitationSource) => boolean>(() => false)
