/*
 * Checks when the picture notice appears: for a picture and a model without image input, but not
 * for a model that has it, nor for a PDF. The expected warning is the Chinese text with the
 * model's name filled in.
 */
import { expect, test } from "vitest"
import { PictureNotice } from "#renderer/prompt/attachment/picture-notice.tsx"
import type { ImagePart } from "#renderer/prompt/state/parts.ts"
import type { ModelSelection } from "#renderer/state/model/selection.ts"
import { mount } from "#renderer/test/platform.tsx"

test.each([
  ["image/png", false, "GLM-5 看不到图片。需要看图时，请换一个模型。"],
  ["image/png", true, ""],
  ["application/pdf", false, ""]
])("with a file of type %s for a model that sees pictures: %j, the warning is: %s", async (mime, image, warning) => {
  const model = { name: "GLM-5", capabilities: { input: { image } } }
  // The notice reads only `current` from the selection, so the cast stands in for the rest.
  const selection = { current: () => model } as unknown as ModelSelection
  const { container } = await mount(() => <PictureNotice attachments={[{ mime } as ImagePart]} selection={selection} />)
  expect(container.textContent).toBe(warning)
})
