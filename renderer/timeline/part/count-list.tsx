// Counts with labels, such as "3 files". The numbers are animated, the words aren't.

import { createMemo, Index } from "solid-js"
import { AnimatedNumber } from "#renderer/kit/display/text/animated-number.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./count-list.css"

type CountKey = `ui.messagePart.context.${"read" | "search" | "list"}`

export function AnimatedCountList(props: {
  items: readonly { key: CountKey; count: number }[]
  fallback?: string
  class?: string
}) {
  const { t } = useLanguage()
  const firstActive = () => props.items.findIndex((item) => item.count > 0)
  return (
    <span data-component="count-list" class={props.class}>
      <span data-active={firstActive() === -1 && Boolean(props.fallback)}>{props.fallback}</span>
      <Index each={props.items}>
        {(item, index) => (
          <>
            <span data-active={item().count > 0 && index > firstActive()}>{t("ui.messagePart.context.separator")}</span>
            <span data-active={item().count > 0}>
              <AnimatedCountLabel plural={item().key} count={Math.max(0, item().count)} />
            </span>
          </>
        )}
      </Index>
    </span>
  )
}

function AnimatedCountLabel(props: { plural: CountKey; count: number; class?: string }) {
  const language = useLanguage()
  const words = createMemo(() => {
    const splitLabel = (count: number) => splitAtCount(language.plural(props.plural, count), count)
    const one = splitLabel(1)
    const other = splitLabel(2)
    const active = splitLabel(Math.round(props.count))
    // If the plural only adds an ending ("file", "files"), only the ending is animated.
    const stem = one.after.length < other.after.length ? one.after : other.after
    const hasSharedStem = one.before === other.before && [one, other].every(({ after }) => after.startsWith(stem))
    return {
      before: active.before,
      stem: hasSharedStem ? stem : active.after,
      tail: hasSharedStem ? active.after.slice(stem.length) : ""
    }
  })
  return (
    <span data-component="count-label" class={props.class}>
      {words().before}
      <AnimatedNumber value={props.count} />
      {words().stem}
      <span data-active={words().tail !== ""}>{words().tail}</span>
    </span>
  )
}

function splitAtCount(text: string, count: number) {
  const start = text.indexOf(String(count))
  return { before: text.slice(0, start), after: text.slice(start + String(count).length) }
}
