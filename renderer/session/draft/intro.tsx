/*
 * Introduces an empty draft with a heading and example prompts. A click sends the example as a
 * window event, and the draft's controller receives it through `useResearchExamples`, so the intro
 * needs no access to the editor.
 */
import { For } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { listenTo, sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./intro.css"

/**
 * Holds text keys, not texts, so that the buttons follow the current language.
 */
const EXAMPLES = [
  { text: "quorvel.research.example1", icon: "library" },
  { text: "quorvel.research.example2", icon: "pencil" },
  { text: "quorvel.research.example3", icon: "latex" }
] as const

export function ResearchIntro() {
  const { t } = useLanguage()
  // The event carries the translated text, because the listener puts it into the prompt as it
  // arrives.
  const sendExample = (text: string) => sendEvent("quorvel:prompt-example", text)
  return (
    <header data-component="research-intro">
      <p data-slot="eyebrow">{t("quorvel.research.eyebrow")}</p>
      <h1>{t("quorvel.research.title")}</h1>
      <p data-slot="description">{t("quorvel.research.description")}</p>
      <div role="group" aria-label={t("quorvel.research.directions")}>
        <For each={EXAMPLES}>
          {({ text, icon }) => (
            <Button variant="outline" icon={icon} label={t(text)} onClick={() => sendExample(t(text))} />
          )}
        </For>
      </div>
    </header>
  )
}

/** Calls `onExample` for each example that the user clicks, until the reactive owner is disposed. */
export function useResearchExamples(onExample: (text: string) => void) {
  listenTo("quorvel:prompt-example", onExample)
}
