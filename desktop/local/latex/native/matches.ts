// What searches have found, so that the agent can name a place without counting characters. Kept in memory only.

import { randomBytes } from "node:crypto"
import type { ReviewPlace } from "#common/latex/locate.ts"

export type Matches = ReturnType<typeof createMatches>

interface Match {
  fileID: string
  place: ReviewPlace
}

const REMEMBERED = 5000

export function createMatches() {
  const matches = new Map<string, Match>()
  return {
    recall: (id: string) => matches.get(id),
    remember(match: Match) {
      const id = `lm_${randomBytes(16).toString("hex")}`
      // A slice of a string would keep the whole text of its file alive.
      matches.set(id, structuredClone(match))
      const [oldest] = matches.keys()
      if (oldest && matches.size > REMEMBERED) matches.delete(oldest)
      return id
    }
  }
}
