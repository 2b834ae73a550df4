// What the members of a report's records are called on the screen.

import type { TextKey } from "#renderer/kit/language/texts.ts"

/**
 * Taken from the existing texts, so a heading without a text doesn't compile.
 */
type Heading = Extract<TextKey, `quorvel.manuscript.member.${string}`>
/**
 * The part after the prefix. As the key type of `MEMBERS`, it requires an entry there for every
 * such text.
 */
type HeadingName = Heading extends `quorvel.manuscript.member.${infer Name}` ? Name : never

/** Each heading with the members that it stands over. */
const MEMBERS: Record<HeadingName, string> = {
  additional: "",
  title: "title name",
  summary: "summary overview abstract",
  overall: "overall overall_assessment final_synthesis synthesis",
  decision: "decision recommendation verdict conclusion",
  strengths: "strengths contributions",
  weaknesses: "weaknesses limitations",
  issues: "issues major_issues minor_issues problem problems",
  priorities: "priorities",
  questions: "questions",
  description: "description explanation",
  kind: "fallacy type category",
  severity: "severity",
  place: "section location page figure caption",
  quote: "quote quotes original_text",
  evidence: "evidence",
  analysis: "analysis",
  reason: "reason rationale score_rationale",
  comments: "comment comments critique critiques findings content text",
  suggestion: "suggestion suggestions recommendations",
  literature: "literature references",
  authors: "authors author",
  year: "year",
  journal: "journal venue",
  link: "doi url",
  relevance: "relevance"
}

/**
 * Turns the table round for lookup by member: "doi url" under `link` gives two entries, both
 * leading to the heading of `link`. A member may stand under one heading only; with two, the later
 * entry would win.
 */
const HEADINGS = new Map(
  Object.entries(MEMBERS).flatMap(([name, members]) =>
    members.split(" ").map((member) => [member, `quorvel.manuscript.member.${name as HeadingName}`] as const)
  )
)

/**
 * The match is exact and case-sensitive: "verdict" gets the heading of `decision`, while "Verdict"
 * or an unknown member gets the general one.
 */
export const memberHeading = (member: string) => HEADINGS.get(member) ?? "quorvel.manuscript.member.additional"

/** The service's own bookkeeping, and scores, which have a place of their own. */
export const isHidden = (member: string) =>
  /^(id|key|agent|agent_name|model|usage|status|version|duration|tool_calls|metadata)$|_(id|ids|score|at|ms|tokens)$|^(raw_|max_)?score$/.test(
    member
  )
