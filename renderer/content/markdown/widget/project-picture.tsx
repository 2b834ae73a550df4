import { createContext, createSignal, onMount, Show, untrack, useContext } from "solid-js"
import { Dynamic } from "solid-js/web"
import { artifactKind } from "#renderer/content/artifact/kind.ts"
import { Picture } from "#renderer/content/artifact/picture.tsx"
import { type ReadFile, readPicture } from "#renderer/content/artifact/pictures.ts"
import { createLRUCache } from "#renderer/content/lru-cache.ts"
import { FileOpener } from "#renderer/content/markdown/widget/links.ts"
import { getFilename } from "#renderer/kit/path.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import "./project-picture.css"

/** Reads a file of the project. If it is undefined, only the captions of pictures are shown. */
export const PictureReader = createContext<ReadFile>()

interface Size {
  naturalWidth: number
  naturalHeight: number
}

const MAX_HEIGHT = 360

/** Sizes by path. A picture that scrolls out and back has its place before it is loaded again. */
const sizes = createLRUCache<Size>(200)

/** A picture of the project with its caption, which is a link to the file. */
export function ProjectPicture(props: { path: string; alt: string }) {
  const readFile = useContext(PictureReader)
  const openFile = useContext(FileOpener)
  const [source, setSource] = createSignal<string>()
  const [size, setSize] = createSignal(untrack(() => sizes.get(props.path)))

  onMount(async () => {
    const { path } = props
    const isShown = readFile && artifactKind(path) === "image"
    const address = isShown && (await readPicture(path, readFile).catch(logFailure(`read the picture ${path}`)))
    if (address) setSource(address)
    else setSize(undefined)
  })

  function setPictureSize({ naturalWidth, naturalHeight }: Size) {
    setSize(sizes.set(props.path, { naturalWidth, naturalHeight }))
  }

  return (
    <Dynamic
      component={openFile ? "a" : "span"}
      data-slot="project-picture"
      data-file={props.path}
      href={openFile && props.path}
      title={props.path}
    >
      <Show when={source() || size()}>
        <span data-slot="project-picture-frame" style={frameOf(size())}>
          <Show when={source()}>
            {(address) => (
              <Picture src={address()} alt="" onLoad={setPictureSize} onError={() => setSource(undefined)} />
            )}
          </Show>
        </span>
      </Show>
      {props.alt || getFilename(props.path)}
    </Dynamic>
  )
}

function frameOf(size: Size | undefined) {
  if (!size) return undefined
  const ratio = size.naturalWidth / size.naturalHeight
  return { width: `${Math.min(size.naturalWidth, MAX_HEIGHT * ratio)}px`, "aspect-ratio": ratio }
}
