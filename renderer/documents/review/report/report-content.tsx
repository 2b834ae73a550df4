// Any part of a report: texts as Markdown, lists as lists, and the members of a record under their headings.

import { For, Match, type ParentProps, Show, Switch } from "solid-js"
import { isRecord } from "#common/json.ts"
import { reviewHasContent } from "#common/review/report.ts"
import { isHidden, memberHeading } from "#renderer/documents/review/report/members.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { Markdown } from "#renderer/review/markdown/markdown.tsx"

export const ReviewMarkdown = (props: { text: string }) => <Markdown text={props.text} />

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

export function ReviewMember(props: { name: string; value: unknown }) {
  const { t } = useLanguage()
  return (
    <ReviewBlock heading={t(memberHeading(props.name))} when={props.value} quoted={props.name === "quote"}>
      <ReviewContent value={props.value} />
    </ReviewBlock>
  )
}

/** Nothing at all where there is no content. */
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
