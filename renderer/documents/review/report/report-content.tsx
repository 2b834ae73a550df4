// Renders any value of a report: text as Markdown, arrays as lists, and the fields of a record under headings.

import { For, Match, type ParentProps, Show, Switch } from "solid-js"
import { isRecord } from "#common/json.ts"
import { reviewHasContent } from "#common/review/report.ts"
import { Markdown } from "#renderer/content/markdown/markdown.tsx"
import type { TextKey } from "#renderer/kit/language/texts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

export const ReviewMarkdown = (props: { text: string }) => <Markdown text={props.text} />

/**
 * A value takes the first branch that fits: a list, then a record, then text. The last branch goes
 * through `String`, so the number 15 is rendered as "15". Lists and records recurse, a record by
 * way of `ReviewMember`, so nesting of any depth is followed. Items without content are dropped
 * before `For`, which prevents empty bullets. For `{ id: 3, summary: "A" }`, `id` is filtered out
 * and "A" appears under the summary heading.
 */
export function ReviewContent(props: { value: unknown }) {
  return (
    <Show when={reviewHasContent(props.value)}>
      <Switch fallback={<ReviewMarkdown text={String(props.value)} />}>
        <Match when={Array.isArray(props.value) && props.value}>
          {(items) => (
            <ul>
              <For each={items().filter(reviewHasContent)}>
                {(item) => (
                  <li>
                    <ReviewContent value={item} />
                  </li>
                )}
              </For>
            </ul>
          )}
        </Match>
        <Match when={isRecord(props.value) && props.value}>
          {(record) => (
            <For each={Object.keys(record()).filter((name) => !isHidden(name))}>
              {(name) => <ReviewMember name={name} value={record()[name]} />}
            </For>
          )}
        </Match>
      </Switch>
    </Show>
  )
}

/**
 * Hidden names are not checked here. That filter is in `ReviewContent`, so a caller that renders a
 * member directly must do its own filtering. The raw value is also passed as `when`, so that a
 * field without content leaves no lone heading. `quoted` compares the field name, not the heading.
 */
export function ReviewMember(props: { name: string; value: unknown }) {
  const { t } = useLanguage()
  return (
    <ReviewBlock heading={t(memberHeading(props.name))} when={props.value} quoted={props.name === "quote"}>
      <ReviewContent value={props.value} />
    </ReviewBlock>
  )
}

/** Renders nothing if there is no content. */
export const ReviewBlock = (props: ParentProps<{ heading: string; when: unknown; quoted?: boolean }>) => (
  <Show when={reviewHasContent(props.when)}>
    <section data-slot="block">
      <h4>{props.heading}</h4>
      <Show when={props.quoted} fallback={props.children}>
        <blockquote>{props.children}</blockquote>
      </Show>
    </section>
  </Show>
)

/**
 * Taken from the text keys themselves, so `MEMBERS` must have exactly one entry for each text
 * under this prefix. Adding or removing such a text without changing the table is a type error.
 */
type Heading = Extract<TextKey, `quorvel.manuscript.member.${string}`>
type HeadingName = Heading extends `quorvel.manuscript.member.${infer Name}` ? Name : never

/** Each heading with the names of the fields that it is used for. */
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
 * Inverts `MEMBERS` for lookup by field name. "title name" becomes two entries, `title` and
 * `name`, which both lead to the `title` heading. The names must be separated by single spaces,
 * and a name listed under two headings would get the later one.
 */
const HEADINGS = new Map(
  Object.entries(MEMBERS).flatMap(([name, members]) =>
    members.split(" ").map((member) => [member, `quorvel.manuscript.member.${name as HeadingName}`] as const)
  )
)

/**
 * Matching is exact and case-sensitive. A field that the table doesn't list is still shown, under
 * the general heading.
 */
const memberHeading = (member: string) => HEADINGS.get(member) ?? "quorvel.manuscript.member.additional"

/** Hides the service's metadata, and scores, which are shown separately. */
const isHidden = (member: string) =>
  /^(id|key|agent|agent_name|model|usage|status|version|duration|tool_calls|metadata)$|_(id|ids|score|at|ms|tokens)$|^(raw_|max_)?score$/.test(
    member
  )
