import { For } from "solid-js"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { useTheme } from "#renderer/kit/theme/theme-context.tsx"

export default function Themes() {
  const theme = useTheme()
  return (
    <Exhibit title="Themes: point to preview, click to choose" wide>
      <div onPointerLeave={theme.cancelPreview}>
        <Row>
          <For each={theme.ids()}>
            {(id) => (
              <Button
                size="compact"
                variant={id === theme.themeId() ? "contrast" : "outline"}
                onPointerEnter={() => theme.previewTheme(id)}
                onClick={() => theme.setTheme(id)}
              >
                {theme.name(id)}
              </Button>
            )}
          </For>
        </Row>
      </div>
    </Exhibit>
  )
}
