/*
 * Shows a saved comment with the label of its lines, and the menu that edits or deletes it. The
 * view keeps no state: it takes the text, the open flag and the actions as props and reports
 * hovering and clicks to its owner. The menu is a separate component, which an owner can pass in
 * as the actions.
 */
import type { JSX } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./comment.css"

interface LineCommentProps {
  comment: string
  /** Names the commented lines. */
  selection: string
  opened: boolean
  /**
   * Clicks on these controls stop at their container, so using them doesn't also trigger onClick
   * of the comment.
   */
  actions: JSX.Element
  onHover: (isOver: boolean) => void
  onClick: () => void
}

export const LineCommentView = (props: LineCommentProps) => (
  <div
    data-component="line-comment-v2"
    data-variant="display"
    data-open={flag(props.opened)}
    onMouseEnter={() => props.onHover(true)}
    onMouseLeave={() => props.onHover(false)}
    onClick={() => props.onClick()}
  >
    <p data-slot="line-comment-text">{props.comment}</p>
    <span data-slot="line-comment-label">{props.selection}</span>
    <div data-slot="line-comment-tools" onClick={(event) => event.stopPropagation()}>
      {props.actions}
    </div>
  </div>
)

/**
 * Without canEdit, the edit item is disabled but the comment can still be deleted.
 */
export function ReviewCommentMenu(props: { canEdit: boolean; onEdit: () => void; onDelete: () => void }) {
  const { t } = useLanguage()
  return (
    <Menu placement="bottom-end">
      <Menu.Trigger
        as={IconButton}
        data-slot="line-comment-v2-overflow"
        variant="ghost-muted"
        icon="dot-grid"
        aria-label={t("common.moreOptions")}
        title={t("common.moreOptions")}
      />
      <Menu.Portal>
        <Menu.Content>
          <Menu.Item deferSelect disabled={!props.canEdit} onSelect={props.onEdit}>
            {t("common.edit")}
          </Menu.Item>
          <Menu.Item deferSelect variant="danger" onSelect={props.onDelete}>
            {t("common.delete")}
          </Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}
