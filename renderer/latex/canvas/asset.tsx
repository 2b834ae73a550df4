// A file of the project that the editor can't open: a figure, or anything else that has a preview.

import { createSignal, Match, onMount, Switch } from "solid-js"
import { DelayedLoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isTextName } from "#renderer/latex/source/actions/extension.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import type { ArtifactContent } from "#renderer/review/artifact/artifact-content.ts"
import { ArtifactView } from "#renderer/review/artifact/artifact-view.tsx"
import { artifactKind } from "#renderer/review/artifact/kind.ts"
import { Picture } from "#renderer/review/artifact/picture.tsx"

interface AssetProps {
  path: string
  url: string
  /** The browser shows it by its address. */
  isImage: boolean
  read: () => Promise<Uint8Array<ArrayBuffer> | undefined>
}

/** Lives for one opening of the file. */
export function AssetView(props: AssetProps) {
  const { t } = useLanguage()
  const [hasFailed, setFailed] = createSignal(false)
  const [content, setContent] = createSignal<ArtifactContent>()

  onMount(async () => {
    if (props.isImage) return
    const bytes = artifactKind(props.path) && (await props.read())
    if (bytes) setContent({ type: "binary", encoding: "base64", content: bytes.toBase64() })
    else setFailed(true)
  })

  return (
    <figure data-slot="asset">
      {/* Many an old Chinese manuscript is in GBK, which its own macros may count on: nobody converts it unasked. */}
      <figcaption>
        {t(isTextName(props.path) ? "quorvel.latex.otherEncoding" : "quorvel.latex.assetReadonly")}
      </figcaption>
      <Switch fallback={<DelayedLoadingStatus>{t("quorvel.latex.opening")}</DelayedLoadingStatus>}>
        <Match when={hasFailed()}>
          <div data-slot="pane-empty">
            <Icon name="file" size="large" />
            {t("quorvel.latex.assetNoPreview")}
          </div>
        </Match>
        <Match when={props.isImage}>
          <Picture src={props.url} alt={props.path} read={props.read} onError={() => setFailed(true)} />
        </Match>
        <Match when={content()}>
          <div data-slot="asset-preview">
            <ArtifactView nameless path={props.path} content={content()} />
          </div>
        </Match>
      </Switch>
    </figure>
  )
}
