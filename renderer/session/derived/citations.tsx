import { createEffect, createMemo, createSignal, on, onCleanup, type ParentProps } from "solid-js"
import { unwrap } from "solid-js/store"
import type { StoredMessage, TextPart } from "#common/records/message.ts"
import { Citations } from "#renderer/content/citation/citation-context.ts"
import { type CitationSource, citedCodes } from "#renderer/content/citation/source.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { sourcesOfSearch, toEarlierSources, withoutDuplicates } from "#renderer/session/derived/citation-sources.ts"
import { createSourceSearch, type ReadPages } from "#renderer/session/derived/source-search.ts"
import type { Conversation } from "#renderer/sync/session/data.ts"

type Sources = readonly CitationSource[]

interface Props extends Conversation {
  sessionID: string | undefined
  readPages: ReadPages
  /** Reads the messages that the oldest turn on the page lacks, from the newest back. */
  readRestOfTurn: (sessionID: string, promptID: string) => AsyncIterable<readonly StoredMessage[]>
}

/** What a turn has found before its first loaded message. */
interface TurnStart {
  promptID: string
  sources: Sources
}

interface Index {
  byTextPart: ReadonlyMap<string, Sources>
  /** The cited codes whose source has not been found yet. */
  unknownCodes: readonly string[]
}

const NONE: Sources = []
const IDLE_TIMEOUT_MS = 1000

export function CitationSourcesProvider(props: ParentProps<Props>) {
  const search = createSourceSearch((sessionID) => props.readPages(sessionID))
  const turnStart = createTurnStart(props)
  const index = createMemo<Index>(
    (before) => indexSources(props, turnStart(), search.foundSources(), before.byTextPart),
    {
      byTextPart: new Map(),
      unknownCodes: []
    }
  )
  createEffect(() => {
    if (props.sessionID && index().unknownCodes.length > 0)
      void search.findSources(props.sessionID, index().unknownCodes)
  })
  const sourcesOf = (partID: string) => index().byTextPart.get(partID) ?? NONE
  return <Citations.Provider value={sourcesOf}>{props.children}</Citations.Provider>
}

/** A DOI, a title or an address cites only what was found in the same turn, maybe before the first loaded message. */
function createTurnStart(props: Props) {
  const [start, setStart] = createSignal<TurnStart>()
  const firstMessageID = createMemo(() => props.messages[0]?.id)

  async function readTurnStart(sessionID: string, promptID: string, isCurrent: () => boolean) {
    // The page is shown first. A busy or hidden page may never be idle.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: IDLE_TIMEOUT_MS }))
    let sources = NONE
    for await (const messages of props.readRestOfTurn(sessionID, promptID)) {
      if (!isCurrent()) return
      sources = withoutDuplicates([...messages.flatMap(({ parts }) => parts.flatMap(sourcesOfSearch)), ...sources])
    }
    if (isCurrent() && sources.length > 0) setStart({ promptID, sources })
  }

  createEffect(
    on([() => props.sessionID, firstMessageID], ([sessionID, promptID]) => {
      if (!sessionID || !promptID) return
      let isCurrent = true
      onCleanup(() => (isCurrent = false))
      readTurnStart(sessionID, promptID, () => isCurrent).catch(logFailure("load what a turn has found"))
    })
  )
  return start
}

/** Lists the sources that each text part may cite: those found before it, and those that it names by their code. */
function indexSources(
  { messages, parts: partsOf }: Conversation,
  turnStart: TurnStart | undefined,
  foundElsewhere: ReadonlyMap<string, CitationSource>,
  previousLists: Index["byTextPart"]
): Index {
  const byTextPart = new Map<string, Sources>()
  const sourcesByTurn = new Map<string, Sources>(turnStart && [[turnStart.promptID, turnStart.sources]])
  const unknownCodes = new Set<string>()
  let latestSources = NONE
  for (const message of messages) {
    if (message.role === "user") continue
    const parts = partsOf[message.id] ?? []
    const foundSources = parts.flatMap(sourcesOfSearch)
    const earlierSources = sourcesByTurn.get(message.parentID) ?? toEarlierSources(latestSources)
    const sources = foundSources.length > 0 ? withoutDuplicates([...earlierSources, ...foundSources]) : earlierSources
    sourcesByTurn.set(message.parentID, (latestSources = sources))
    for (const part of parts) {
      if (part.type !== "text") continue
      const missingCodes = codesOf(part).filter((code) => !sources.some(({ cite }) => cite === code))
      for (const code of missingCodes) if (!foundElsewhere.has(code)) unknownCodes.add(code)
      const otherSources = missingCodes.flatMap((code) => foundElsewhere.get(code) ?? [])
      const allSources = otherSources.length > 0 ? [...sources, ...otherSources] : sources
      // Reuses an equal list, so that finished answers aren't rendered again.
      if (allSources.length > 0) byTextPart.set(part.id, reuseIfSame(previousLists.get(part.id), allSources))
    }
  }
  return { byTextPart, unknownCodes: [...unknownCodes] }
}

const codesByPart = new WeakMap<TextPart, { text: string; codes: readonly string[] }>()

/** Doesn't track the text, so deltas don't re-run the index. The finished text does. */
function codesOf(part: TextPart) {
  const { text } = unwrap(part)
  const cached = codesByPart.get(unwrap(part))
  if (cached?.text === text) return cached.codes
  const codes = [...new Set(citedCodes(text))]
  codesByPart.set(unwrap(part), { text, codes })
  return codes
}

const reuseIfSame = (previous: Sources | undefined, next: Sources) =>
  previous?.length === next.length && previous.every((source, index) => source === next[index]) ? previous : next
