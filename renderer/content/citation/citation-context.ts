import { createContext, useContext } from "solid-js"
import type { CitationSource } from "#renderer/content/citation/source.ts"

const none: readonly CitationSource[] = []

/** Looks up the sources that a text part may cite, by the part's id. Outside a conversation there are none. */
export const Citations = createContext<(partID: string) => readonly CitationSource[]>(() => none)

export const useCitations = () => useContext(Citations)

/** Shows a source beside the conversation. If it returns false, the citation shows a card of its own instead. */
export const CitationOpener = createContext<(source: CitationSource) => boolean>(() => false)
