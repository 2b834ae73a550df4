// The draft of a presentation. The writing agent continues after the user has confirmed it.

import { For, Show } from "solid-js"
import { recordOf, textOf } from "#common/json.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { recordsOf, textsOf } from "#renderer/workbench/tool/call.ts"
import { secureAddress } from "#renderer/workbench/tool/card/product/address.ts"

interface SlidesDraft {
  stage: "outline" | "text" | "cover"
  truncated: boolean
  thesis: string
  /** A URL, or empty. */
  cover: string
  slides: { title: string; body: string; bullets: readonly string[]; imagePrompt: string }[]
}

const MAX_SLIDES = 60

/** Returns undefined unless a draft waits for the user's confirmation. */
export function readSlidesDraft(output: unknown): SlidesDraft | undefined {
  const { status, stage, draft } = recordOf(recordOf(output)["slides_generation"])
  if (status !== "awaiting_confirmation" || !draft) return undefined
  const { truncated, thesis, cover, slides } = recordOf(draft)
  return {
    stage: stage === "outline" || stage === "cover" ? stage : "text",
    truncated: truncated === true,
    thesis: textOf(thesis),
    cover: secureAddress(cover)?.href ?? "",
    slides: recordsOf(slides)
      .slice(0, MAX_SLIDES)
      .map(({ title, body, bullets, image_prompt }) => ({
        title: textOf(title),
        body: textOf(body),
        bullets: textsOf(bullets),
        imagePrompt: textOf(image_prompt)
      }))
  }
}

export function SlidesDraftView(props: { draft: SlidesDraft }) {
  const { t } = useLanguage()
  const label = () => t(`quorvel.slides.${props.draft.stage}`)
  return (
    <section data-component="slides-draft" aria-label={label()}>
      <h4>{label()}</h4>
      <Show when={props.draft.thesis}>
        <p>{props.draft.thesis}</p>
      </Show>
      <Show when={props.draft.cover}>
        <img referrerpolicy="no-referrer" src={props.draft.cover} alt={label()} />
      </Show>
      <Show when={props.draft.stage === "cover" && !props.draft.cover}>
        <p>{t("quorvel.slides.noCover")}</p>
      </Show>
      <Show when={props.draft.slides.length > 0}>
        <ol>
          <For each={props.draft.slides}>
            {(slide) => (
              <li>
                <Show when={slide.title}>
                  <b>{slide.title}</b>
                </Show>
                <Show when={slide.body}>
                  <p>{slide.body}</p>
                </Show>
                <Show when={slide.bullets.length > 0}>
                  <ul>
                    <For each={slide.bullets}>{(bullet) => <li>{bullet}</li>}</For>
                  </ul>
                </Show>
                <Show when={slide.imagePrompt}>
                  <small>{t("quorvel.slides.picture", { prompt: slide.imagePrompt })}</small>
                </Show>
              </li>
            )}
          </For>
        </ol>
      </Show>
      <Show when={props.draft.truncated}>
        <small>{t("quorvel.slides.truncated")}</small>
      </Show>
    </section>
  )
}
