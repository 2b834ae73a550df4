// Renders results of the web products that need more than a list of facts.

import { Show } from "solid-js"
import type { JsonRecord } from "#common/json.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { scholarLocation } from "#renderer/workbench/tool/announce/scholar.ts"
import { GeneratedImages, generatedImages } from "#renderer/workbench/tool/card/product/images.tsx"
import { scholarCards, ScholarCardsView } from "#renderer/workbench/tool/card/product/scholars.tsx"
import { readSlidesDraft, SlidesDraftView } from "#renderer/workbench/tool/card/product/slides.tsx"
import "./findings.css"

export const makesImages = (tool: string, input: JsonRecord) =>
  tool === "quorvel_action" && input["name"] === "writing.image_generate"

type Findings = NonNullable<ReturnType<typeof productFindings>>

/** Returns undefined for results that are only a list of facts. */
export function productFindings(tool: string, input: JsonRecord, output: unknown) {
  const findings = {
    scholars: scholarCards(output),
    images: makesImages(tool, input) ? generatedImages(output) : [],
    slides: readSlidesDraft(output),
    talk: scholarLocation(tool, input, output)
  }
  const { scholars, images, slides, talk } = findings
  return scholars.length + images.length > 0 || slides || talk ? findings : undefined
}

export function ProductFindings(props: { findings: Findings }) {
  const { t } = useLanguage()
  return (
    <>
      <Show when={props.findings.scholars.length > 0}>
        <ScholarCardsView cards={props.findings.scholars} />
      </Show>
      <Show when={props.findings.images.length > 0}>
        <GeneratedImages images={props.findings.images} />
      </Show>
      <Show when={props.findings.slides}>{(draft) => <SlidesDraftView draft={draft()} />}</Show>
      <Show when={props.findings.talk}>
        {(location) => (
          <Button
            variant="ghost-accent"
            size="compact"
            icon="sidebar-right"
            // Sent without an operation id, because the panel of a dismissed call would not open again.
            onClick={() => sendEvent("quorvel:scholar-open", { location: location() })}
          >
            {t("quorvel.sessionTool.openTalk")}
          </Button>
        )}
      </Show>
    </>
  )
}
