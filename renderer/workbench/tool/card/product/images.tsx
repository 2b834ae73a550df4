import { createSignal, For, Show } from "solid-js"
import { isRecord } from "#common/json.ts"
import { ExternalLink } from "#renderer/kit/control/external-link.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { firstText, recordsOf } from "#renderer/workbench/tool/call.ts"
import { publicAddress } from "#renderer/workbench/tool/card/product/address.ts"

interface GeneratedImage {
  id: string
  url: string
  prompt: string
}

const MAX_IMAGES = 20

export function generatedImages(output: unknown): GeneratedImage[] {
  if (!isRecord(output)) return []
  const list = [output["images"], output["items"]].find(Array.isArray) ?? [output]
  const images = recordsOf(list.slice(0, MAX_IMAGES)).flatMap((row) => {
    const id = firstText(row["id"])
    const url = publicAddress(row["url"])?.href
    return id && url ? { id, url, prompt: firstText(row["prompt"])?.slice(0, 500) ?? "" } : []
  })
  return images.filter(({ id }, index) => images.findIndex((image) => image.id === id) === index)
}

export function GeneratedImages(props: { images: readonly GeneratedImage[] }) {
  const { t } = useLanguage()
  return (
    <ul data-component="generated-images" aria-label={t("quorvel.sessionTool.images")}>
      <For each={props.images}>{(image) => <Picture {...image} />}</For>
    </ul>
  )
}

function Picture(props: GeneratedImage) {
  const { t } = useLanguage()
  const [hasFailed, setFailed] = createSignal(false)
  return (
    <li>
      <Show when={!hasFailed()} fallback={<p>{t("quorvel.sessionTool.imageFailed")}</p>}>
        <img
          referrerpolicy="no-referrer"
          src={props.url}
          alt={props.prompt || t("quorvel.sessionTool.images")}
          onError={() => setFailed(true)}
        />
      </Show>
      <Show when={props.prompt}>
        <small title={props.prompt}>{props.prompt}</small>
      </Show>
      <ExternalLink href={props.url}>{t("quorvel.sessionTool.openImage")}</ExternalLink>
    </li>
  )
}
