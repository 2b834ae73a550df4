import { type Archive, zipPath } from "#renderer/content/artifact/archive/zip.ts"
import { toDataURL } from "#renderer/content/artifact/artifact-content.ts"
import { artifactMime } from "#renderer/content/artifact/kind.ts"
import { decodePercent } from "#renderer/content/artifact/pictures.ts"

const MAX_CHAPTERS = 200

export async function renderBook(archive: Archive) {
  const container = await archive.readXML("META-INF/container.xml")
  const packagePath = container.querySelector("rootfile")?.getAttribute("full-path")
  if (!packagePath) throw new Error("document")
  const book = await archive.readXML(packagePath)
  const items = [...book.querySelectorAll("item")]
  const manifest = new Map(items.map((item) => [item.getAttribute("id"), item.getAttribute("href")]))
  const spine = book.querySelectorAll("itemref")
  if (spine.length > MAX_CHAPTERS) throw new Error("size")

  const chapters: string[] = []
  for (const item of spine) {
    const href = manifest.get(item.getAttribute("idref"))
    if (href) chapters.push(await renderChapter(archive, resolvePath(packagePath, href.replace(/#.*/s, ""))))
  }
  return chapters.map((chapter) => `<section>${chapter}</section>`).join("<hr>")
}

async function renderChapter(archive: Archive, path: string) {
  const chapter = await archive.readXML(path)
  for (const image of chapter.querySelectorAll("img")) {
    const source = image.getAttribute("src") ?? ""
    const name = /^(?![a-z]+:|[/\\]).*\.(png|jpe?g|gif|webp)$/i.test(source) && resolvePath(path, source)
    // A missing picture must not make the whole book fail.
    if (name && archive.names.includes(name)) {
      image.setAttribute("src", await toDataURL(await archive.read(name), artifactMime(source)))
    } else image.removeAttribute("src")
  }
  const body = chapter.querySelector("body")
  // Serialized as HTML: an HTML parser would read XML's `<a/>` as an element that is never closed.
  return body ? document.implementation.createHTMLDocument().importNode(body, true).innerHTML : ""
}

const resolvePath = (from: string, reference: string) =>
  zipPath(from.slice(0, from.lastIndexOf("/") + 1), decodePercent(reference))
