// Shows a picture, a sound, an SVG with its source, or a notice for other binary files. All else goes to the code view.

import { createEffect, createMemo, createSignal, type JSX, Match, on, onCleanup, Show, Switch } from "solid-js"
import {
  dataUrlFromMediaValue,
  hasMediaValue,
  type MediaKind,
  mediaKindFromPath,
  type MediaValue,
  svgTextFromValue
} from "#renderer/content/file/media-source.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { getFilename } from "#renderer/kit/path.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./media.css"

/**
 * `current` is a single version of the file, while `before` and `after` are the sides of a change.
 * `before` is never displayed: it only helps to recognise a removed file.
 */
export interface MediaOptions {
  mode?: "auto" | "off" | undefined
  path?: string | undefined
  current?: MediaValue | undefined
  before?: MediaValue | undefined
  after?: MediaValue | undefined
  deleted?: boolean | undefined
  /** Loads a picture or sound whose content isn't given. */
  readFile?: ((path: string) => Promise<MediaValue | undefined>) | undefined
  onLoad?: (() => void) | undefined
  onError?: ((failure: { kind: MediaKind }) => void) | undefined
}

/**
 * Chooses the view by path and content. Pictures and sounds go to `Playable`, which can load them.
 * An SVG is drawn from `current` alone, below its source if that can be read. Binary content of no
 * known media kind gets a notice, and the rest gets the fallback.
 */
export function FileMedia(props: { media: MediaOptions | undefined; fallback: () => JSX.Element }) {
  const { t } = useLanguage()
  // Empty options have no path and no content, so "off" leads to the fallback.
  const media = (): MediaOptions => (props.media?.mode === "off" ? {} : (props.media ?? {}))
  const path = createMemo(() => media().path ?? "")
  const current = createMemo(() => media().current)
  const kind = createMemo(() => mediaKindFromPath(path()))
  const playable = () => {
    const known = kind()
    return known === "svg" ? undefined : known
  }
  const drawing = createMemo(() => (kind() === "svg" ? dataUrlFromMediaValue(current(), "svg") : undefined))
  const hasSource = createMemo(() => kind() === "svg" && svgTextFromValue(current()) !== undefined)
  const isBinary = () => {
    const value = current()
    return !kind() && typeof value === "object" && value.type === "binary"
  }

  // Reports an SVG that has content but no readable source. `on` tracks only the path and the
  // content, and `defer` skips the first run, so just later changes are reported.
  createEffect(
    on(
      [path, current],
      () => kind() === "svg" && hasMediaValue(current()) && !hasSource() && media().onError?.({ kind: "svg" }),
      { defer: true }
    )
  )

  return (
    <Switch fallback={props.fallback()}>
      <Match when={playable()} keyed>
        {(kind) => <Playable kind={kind} media={media()} />}
      </Match>
      <Match when={drawing()}>
        <Show when={hasSource()}>{props.fallback()}</Show>
        <div data-component="file-media">
          <img data-paper src={drawing()} alt={path()} onLoad={() => media().onLoad?.()} />
        </div>
      </Match>
      <Match when={isBinary()}>
        <div data-component="file-media">
          <Icon name="file" size="large" />
          <strong>{getFilename(path()) || t("ui.fileMedia.binary.title")}</strong>
          {path()
            ? t("ui.fileMedia.binary.description.path", { path: path() })
            : t("ui.fileMedia.binary.description.default")}
        </div>
      </Match>
    </Switch>
  )
}

/**
 * Shows the element while there is a source, and otherwise an icon with the state as text. `fail`
 * withdraws the source, which switches a broken picture or sound to that text.
 */
function Playable(props: { kind: "image" | "audio"; media: MediaOptions }) {
  const { t } = useLanguage()
  const { source, state, fail } = createMediaSource(props)
  return (
    <div data-component="file-media">
      <Switch>
        <Match when={!source()}>
          <Icon name={state() === "error" ? "circle-alert" : props.kind === "image" ? "photo" : "file"} size="large" />
          <span role="status">
            {t(`ui.fileMedia.state.${state()}`, { kind: t(`ui.fileMedia.kind.${props.kind}`) })}
          </span>
        </Match>
        <Match when={props.kind === "image"}>
          <img data-paper src={source()} alt={props.media.path} onLoad={() => props.media.onLoad?.()} onError={fail} />
        </Match>
        <Match when={props.kind === "audio"}>
          <audio
            controls
            preload="metadata"
            src={source()}
            onLoadedMetadata={() => props.media.onLoad?.()}
            onError={fail}
          />
        </Match>
      </Switch>
    </div>
  )
}

/**
 * Finds the URL to show: given content comes first, then a file read through `readFile`. `request`
 * describes the read that is needed, an effect carries it out, and `loaded` keeps the result with
 * its path.
 */
function createMediaSource(props: { kind: MediaKind; media: MediaOptions }) {
  /** `source` is undefined if the file could not be read. */
  const [loaded, setLoaded] = createSignal<{ path: string; source: string | undefined }>()
  const [undecodableSource, setUndecodableSource] = createSignal<string>()
  // Without the `deleted` flag, a file counts as removed if only `before` has content.
  const isRemoved = () => {
    const { deleted, current, before, after } = props.media
    return deleted || (current === undefined && !hasMediaValue(after) && hasMediaValue(before))
  }
  const inlineUrl = createMemo(() =>
    isRemoved() ? undefined : dataUrlFromMediaValue(props.media.current ?? props.media.after, props.kind)
  )
  // Any given `current` prevents reading, even one that yields no URL. Each run returns a new
  // object, so changed options start another read even for the same path.
  const request = createMemo(() => {
    const { current, path, readFile } = props.media
    return current === undefined && !isRemoved() && !inlineUrl() && path && readFile ? { path, readFile } : undefined
  })
  // The path check keeps a result for an earlier path from appearing under the new one.
  const loadedFile = () => (loaded()?.path === request()?.path ? loaded() : undefined)
  const candidate = () => inlineUrl() ?? loadedFile()?.source
  // Only the URL that failed is held back, so different content for the same file is tried again.
  const source = () => (candidate() === undecodableSource() ? undefined : candidate())
  const reportError = () => props.media.onError?.({ kind: props.kind })

  // A file that is read again keeps its old picture until the new one is loaded.
  createEffect(on(request, (wanted) => wanted && void load(wanted.path, wanted.readFile)))

  async function load(path: string, readFile: NonNullable<MediaOptions["readFile"]>) {
    let wanted = true
    // Registered before the first `await`, as Solid knows the running effect only until then. When
    // a newer request or disposal ends this run, its late result is dropped.
    onCleanup(() => (wanted = false))
    // A failed read becomes undefined, and so is stored and reported just like a file with no
    // usable content.
    const value = await readFile(path).catch((error) => void console.warn("Could not read", path, error))
    if (!wanted) return
    // The setter returns the stored value, whose `source` is undefined if nothing can be shown.
    if (!setLoaded({ path, source: dataUrlFromMediaValue(value, props.kind) }).source) reportError()
  }

  return {
    source,
    // Read only while `source` is undefined. A loaded file or a candidate at that point means the
    // content was unusable or failed to decode, hence "error" before "loading".
    state: () =>
      isRemoved() ? "removed" : loadedFile() || candidate() ? "error" : request() ? "loading" : "unavailable",
    fail() {
      // `source` is read before the signal changes. Afterwards it returns undefined for this URL.
      setUndecodableSource(source())
      reportError()
    }
  }
}
