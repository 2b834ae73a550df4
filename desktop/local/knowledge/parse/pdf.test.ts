import { expect, test } from "vitest"
import { pdfPages } from "./pdf.ts"

test("a sentence that stands before a plot doesn't run into the numbers at its axes", async () => {
  const text = (size: number, ...shown: string[]) => `BT /F ${size} Tf ${shown.join(" ")} ET`
  const figure = text(7, "300 560 Td (3000) Tj 40 0 Td (4000) Tj -50 12 Td (0) Tj 0 30 Td (1) Tj 0 30 Td (2) Tj")
  const page = `${text(10, "50 60 Td (Cut with an end) Tj")} /X Do ${text(10, "300 500 Td (mill of 10 mm.) Tj")}`
  const resources = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</X 5 0 R>>>>"
  const stream = (content: string, more = "") => `<<${more}/Length ${content.length}>>stream\n${content}\nendstream`
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Count 1/Kids[3 0 R]>>",
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R${resources}>>`,
    stream(page),
    stream(figure, `/Type/XObject/Subtype/Form/BBox[0 0 600 800]${resources}`)
  ]
  const body = objects.map((content, index) => `${index + 1} 0 obj\n${content}\nendobj\n`).join("")
  const pages = await pdfPages(Buffer.from(`%PDF-1.4\n${body}trailer\n<</Root 1 0 R>>\n%%EOF\n`))
  expect(pages).toEqual(["Cut with an end\n3000 4000\n0 1 2\nmill of 10 mm."])
})
