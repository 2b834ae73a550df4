/*
 * Shows the file, program and interface icons in full. Programs and interface icons are listed
 * from the kit's own tables, so a new entry appears here without an edit; only the file names are
 * written by hand.
 */
import { For } from "solid-js"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { AppIcon, openInAppIcons } from "#renderer/kit/icon/app-icon.tsx"
import { editorIcons } from "#renderer/kit/icon/editor-icons.ts"
import { FileIcon, FileVisual } from "#renderer/kit/icon/file-icon.tsx"
import { Glyph, Icon } from "#renderer/kit/icon/icon.tsx"
import { icons } from "#renderer/kit/icon/icons.ts"

/**
 * The icon is chosen from the path, so the names differ in their extensions. The last has none and
 * shows the fallback.
 */
const files = [
  "正文.tex",
  "refs.bib",
  "学位论文.docx",
  "数据.xlsx",
  "汇报.pptx",
  "文献.pdf",
  "图 1.png",
  "weights.R",
  "config.toml",
  "未知"
]
/**
 * Object.keys is typed as string[], which couldn't index the table again. The cast restores the
 * key type, and "& string" drops number and symbol keys.
 */
const names = <Table extends object>(table: Table) => Object.keys(table) as (keyof Table & string)[]

export default function Icons() {
  return (
    <>
      <Exhibit title="Files and programs" wide>
        <Row>
          <For each={files}>{(path) => <FileVisual path={path} active />}</For>
          <FileVisual path="method.tex" />
          <FileVisual path="草稿 draft.md" temporary />
        </Row>
        <Row>
          <For each={["章节", "images"]}>
            {(path) => (
              <>
                <FileIcon node={{ path, type: "directory" }} />
                <FileIcon node={{ path, type: "directory" }} expanded />
              </>
            )}
          </For>
          <For each={names(openInAppIcons)}>{(id) => <AppIcon id={id} title={id} />}</For>
        </Row>
      </Exhibit>
      <Exhibit title="Icons" wide>
        <Row>
          <For each={names(icons)}>
            {(name) => (
              <span title={name}>
                <Icon name={name} />
              </span>
            )}
          </For>
        </Row>
        <Row>
          <For each={names(editorIcons)}>
            {(name) => (
              <span title={name}>
                <Glyph drawing={editorIcons[name]} />
              </span>
            )}
          </For>
        </Row>
      </Exhibit>
    </>
  )
}
