import type { MenuRow } from "#desktop/host/page/contract.ts"
import { element, icon, showModal } from "#desktop/host/page/frame/box.ts"

type Point = { x: number; y: number }

const margin = 4

export async function showMenu(box: string, rows: MenuRow[], at: Point): Promise<number[]> {
  let chosen: number[] = []
  const layer = element("dialog", {
    className: "menus",
    onpointerdown: (event) => event.target === layer && layer.close()
  })

  /** Opens the submenu with the index path `path`, and closes all others at the same or a deeper level. */
  function openMenu(rows: MenuRow[], path: number[], at: Point, opener?: HTMLElement): HTMLElement {
    closeFrom(path.length)
    const hasChecks = rows.some((row) => row.checked)
    const items = rows.map((row, index) =>
      row.separator ? element("hr") : createItem(row, [...path, index], hasChecks)
    )
    const menu = element("div", { role: "menu", tabIndex: -1 }, ...items)
    menu.onkeydown = (event) => {
      if (event.key === "ArrowLeft" && opener) {
        closeFrom(path.length)
        opener.focus()
      } else if (moveFocus(menu, event.key)) event.preventDefault()
    }
    layer.append(menu)
    menu.style.left = `${Math.max(margin, Math.min(at.x, innerWidth - menu.offsetWidth - margin))}px`
    menu.style.top = `${Math.max(margin, Math.min(at.y, innerHeight - menu.offsetHeight - margin))}px`
    return menu
  }

  function createItem(row: MenuRow, path: number[], hasChecks: boolean): HTMLElement {
    const openSubmenu = (rows: MenuRow[]) => {
      const { right, top } = button.getBoundingClientRect()
      return openMenu(rows, path, { x: right + margin, y: top - margin }, button)
    }
    const button = element(
      "button",
      {
        role: "menuitem",
        disabled: !row.enabled,
        onpointerenter() {
          button.focus()
          if (row.rows && row.enabled) openSubmenu(row.rows)
          else closeFrom(path.length)
        },
        onkeydown: ({ key }) => void (key === "ArrowRight" && row.rows && button.click()),
        onclick() {
          if (row.rows) return void moveFocus(openSubmenu(row.rows), "Home")
          chosen = path
          layer.close()
        }
      },
      hasChecks && (row.checked ? icon("check") : element("span", { className: "gap" })),
      element("span", { className: "label" }, row.label),
      row.rows ? icon("chevron-right") : element("kbd", { ariaHidden: "true" }, row.keys)
    )
    return button
  }

  const closeFrom = (depth: number) => [...layer.children].slice(depth).forEach((menu) => menu.remove())

  const { closed } = await showModal(box, layer)
  openMenu(rows, [], at).focus()
  await closed
  return chosen
}

/** Returns whether the key has moved the focus. */
function moveFocus(menu: HTMLElement, key: string): boolean {
  const items = [...menu.querySelectorAll<HTMLElement>("button:enabled")]
  const focusedIndex = items.findIndex((item) => item === document.activeElement)
  const nextIndex = {
    ArrowDown: (focusedIndex + 1) % items.length,
    ArrowUp: Math.max(focusedIndex, 0) - 1,
    Home: 0,
    End: -1
  }[key]
  if (nextIndex !== undefined) items.at(nextIndex)?.focus()
  return nextIndex !== undefined
}
