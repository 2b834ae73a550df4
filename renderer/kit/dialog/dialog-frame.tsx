// The box of a dialog and the pieces that fill it. The dialog stack, or `ControlledDialog`, opens and closes it.

import { Dialog as Base } from "@kobalte/core/dialog"
import { children, type ComponentProps, type JSX, type ParentProps, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { createDialogFocus } from "#renderer/kit/dialog/focus.ts"
import { leaveToOverlay } from "#renderer/kit/dialog/overlay.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"
import { flag, slot, withAttributes } from "#renderer/kit/part.ts"
import "#renderer/kit/popup/surface.css"
import "./dialog-frame.css"

export interface DialogFrameProps extends ParentProps {
  size?: "normal" | "large" | "x-large" | undefined
  variant?: "settings" | undefined
  /** The height follows the content. */
  fit?: boolean | undefined
  /** With "edge-to-edge" the body has no padding, and its content handles the scrolling. */
  bodyLayout?: "padded" | "edge-to-edge" | undefined
  class?: string | undefined
  classList?: Record<string, boolean | undefined> | undefined
  containerClass?: string | undefined
  onEscapeKeyDown?: (event: KeyboardEvent) => void
  onCloseAutoFocus?: (event: Event) => void
}

export const DialogFrame = (props: DialogFrameProps) => <Frame component="dialog-v2" {...props} />

interface DialogProps extends Pick<DialogFrameProps, "size" | "fit" | "class" | "classList" | "children"> {
  title?: JSX.Element
  description?: JSX.Element
  /** Replaces the close button in the header. */
  action?: JSX.Element
}

/** A larger frame with a built-in header, for lists and pickers. Its body has no padding. */
export function Dialog(props: DialogProps) {
  const title = children(() => props.title)
  const action = children(() => props.action)
  return (
    <Frame
      component="dialog"
      bodyLayout="edge-to-edge"
      size={props.size}
      fit={props.fit}
      class={props.class}
      classList={props.classList}
    >
      <Show when={title() || action()}>
        <DialogHeader hideClose={Boolean(action())}>
          <Show when={title()}>
            <Base.Title data-slot="dialog-title">{title()}</Base.Title>
          </Show>
          {action()}
        </DialogHeader>
      </Show>
      <Show when={props.description}>{(text) => <DialogDescription>{text()}</DialogDescription>}</Show>
      <DialogBody>{props.children}</DialogBody>
    </Frame>
  )
}

export function DialogHeader(props: ParentProps<{ closeLabel?: string | undefined; hideClose?: boolean }>) {
  const { t } = useI18n()
  return (
    <div data-slot="dialog-header" data-hide-close={flag(props.hideClose)}>
      {props.children}
      <Show when={!props.hideClose}>
        <Base.CloseButton
          as={IconButton}
          data-slot="dialog-close-button"
          icon="close"
          variant="ghost"
          aria-label={props.closeLabel ?? t("ui.common.close")}
        />
      </Show>
    </div>
  )
}

export const DialogTitleGroup = (props: { title?: JSX.Element; description?: JSX.Element }) => (
  <div data-slot="dialog-title-group">
    <Show when={props.title}>{(title) => <Base.Title data-slot="dialog-title">{title()}</Base.Title>}</Show>
    <DialogDescription>{props.description}</DialogDescription>
  </div>
)

export const DialogTitle = withAttributes(Base.Title, slot("dialog-header-title"))
export const DialogDescription = withAttributes(Base.Description, slot("dialog-description"))
export const DialogBody = (props: ComponentProps<"div">) => <div data-slot="dialog-body" {...props} />
export const DialogFooter = (props: ComponentProps<"div">) => <div data-slot="dialog-footer" {...props} />

function Frame(props: DialogFrameProps & { component: string }) {
  const focus = createDialogFocus()
  return (
    <div
      data-component={props.component}
      data-size={props.size || "normal"}
      data-variant={props.variant}
      data-fit={props.fit || undefined}
      data-body-layout={props.bodyLayout ?? "padded"}
    >
      <div data-slot="dialog-container" class={props.containerClass}>
        <Base.Content
          ref={focus.attach}
          data-slot="dialog-content"
          classList={{ ...props.classList, [props.class ?? ""]: Boolean(props.class) }}
          onOpenAutoFocus={focus.onOpenAutoFocus}
          onPointerDownOutside={leaveToOverlay}
          onCloseAutoFocus={(event) => props.onCloseAutoFocus?.(event)}
          onEscapeKeyDown={(event) => props.onEscapeKeyDown?.(event)}
        >
          {props.children}
        </Base.Content>
      </div>
    </div>
  )
}
