import { For, onMount, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"

/** A question with one button for each answer. */
export function Choices<Option extends { label: string; hint?: string | undefined }>(props: {
  question: string
  options: readonly Option[]
  onChoose: (option: Option) => void
}) {
  let group!: HTMLDivElement
  /** Ignores the second click of a double click, which would answer the next question. */
  const choose = (option: Option, clicks: number) => clicks > 1 || props.onChoose(option)
  onMount(() => group.querySelector("button")?.focus({ preventScroll: true }))
  return (
    <div ref={group} data-slot="provider-fields" role="group" aria-label={props.question}>
      <p>{props.question}</p>
      <For each={props.options}>
        {(option) => (
          <Button size="large" variant="outline" onClick={({ detail }) => choose(option, detail)}>
            {option.label}
            <Show when={option.hint}>{(hint) => <span data-slot="provider-note">{hint()}</span>}</Show>
          </Button>
        )}
      </For>
    </div>
  )
}
