// The buttons and menus for files and folders.

import { type ParentProps, Show } from "solid-js"
import { isDocument } from "#common/latex/path.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

/**
 * Says what to create or, for an upload, whether the user picks files or a whole folder.
 */
export type EntryKind = "file" | "folder"

/**
 * The methods receive the file's full path. The buttons ignore what they return, so a command that
 * fails has to report this itself.
 */
export interface FileCommands {
  rename(path: string): unknown
  delete(path: string): unknown
  setMain(path: string): unknown
}

/** The root folder of the project is "". */
export interface FolderCommands {
  create(kind: EntryKind, folder: string): unknown
  chooseFiles(kind: EntryKind, folder: string): unknown
}

/**
 * The trigger is only an icon, so `label` serves both as its hint and as its accessible name.
 */
interface MenuProps {
  icon: IconName
  label: string
  disabled: boolean
}

/**
 * The main file can only be renamed here; deleting it or setting it as main again is not offered.
 * So the main file has one button, another file has two, and another file that `isDocument`
 * accepts also has the menu, whose single entry makes it the main file.
 */
export function FileActions(props: { path: string; isMain: boolean; disabled: boolean; commands: FileCommands }) {
  const { t } = useLanguage()
  return (
    <>
      <ToolButton
        icon="edit"
        size="small"
        label={t("quorvel.latex.rename")}
        disabled={props.disabled}
        onClick={() => props.commands.rename(props.path)}
      />
      <Show when={!props.isMain}>
        <ToolButton
          icon="trash"
          size="small"
          label={t("quorvel.latex.deleteFile")}
          disabled={props.disabled}
          onClick={() => props.commands.delete(props.path)}
        />
        <Show when={isDocument(props.path)}>
          <SmallMenu icon="more" label={t("quorvel.latex.fileActions")} disabled={props.disabled}>
            <Menu.Item deferSelect onSelect={() => props.commands.setMain(props.path)}>
              {t("quorvel.latex.setMain")}
            </Menu.Item>
          </SmallMenu>
        </Show>
      </Show>
    </>
  )
}

/**
 * Serves the sidebar's header, which passes "" for the root, as well as each folder row, which
 * passes its own path. The folder goes unchanged to the commands, so they decide where a new entry
 * is placed. Keep `deferSelect` on the two entries that create something and off the two that
 * upload.
 */
export function FolderMenu(props: MenuProps & { folder: string; commands: FolderCommands }) {
  const { t } = useLanguage()
  return (
    <SmallMenu icon={props.icon} label={props.label} disabled={props.disabled}>
      <Menu.Item deferSelect onSelect={() => props.commands.create("file", props.folder)}>
        {t("quorvel.latex.createFile")}
      </Menu.Item>
      <Menu.Item deferSelect onSelect={() => props.commands.create("folder", props.folder)}>
        {t("quorvel.latex.createFolder")}
      </Menu.Item>
      <Menu.Separator />
      {/* Not deferred, because browsers open a file picker only during a user gesture. */}
      <Menu.Item onSelect={() => props.commands.chooseFiles("file", props.folder)}>
        {t("quorvel.latex.uploadFiles")}
      </Menu.Item>
      <Menu.Item onSelect={() => props.commands.chooseFiles("folder", props.folder)}>
        {t("quorvel.latex.uploadFolder")}
      </Menu.Item>
    </SmallMenu>
  )
}

/**
 * The components above can use this constant although it is defined after them, because they run
 * only once the whole module has been loaded. The content is rendered through a portal, apart from
 * the row or header that holds the trigger.
 */
const SmallMenu = (props: ParentProps<MenuProps>) => (
  <Menu placement="bottom-end">
    <ControlHint value={props.label}>
      <Menu.Trigger
        as={IconButton}
        variant="ghost"
        size="small"
        icon={props.icon}
        aria-label={props.label}
        disabled={props.disabled}
      />
    </ControlHint>
    <Menu.Portal>
      <Menu.Content>{props.children}</Menu.Content>
    </Menu.Portal>
  </Menu>
)
