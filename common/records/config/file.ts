// Configuration for files: how they are formatted, watched and attached.

import { Schema } from "effect"
import { optional, positiveInt, text, textMap, texts } from "#common/records/config/value.ts"

const FormatterEntry = Schema.Struct({
  disabled: optional(Schema.Boolean),
  command: optional(texts, "The program and its arguments; $FILE stands for the file"),
  environment: optional(textMap),
  extensions: optional(texts)
})

export const FormatterConfig = Schema.Union([Schema.Boolean, Schema.Record(text, FormatterEntry)]).annotate({
  description: "Enable built-in formatters or configure formatter overrides"
})

export const WatcherConfig = Schema.Struct({ ignore: optional(texts, "Patterns and paths that are not watched") })

export const AttachmentConfig = Schema.Struct({
  image: optional(
    Schema.Struct({
      auto_resize: optional(Schema.Boolean, "Scale an image that is too large instead of refusing it (default: true)"),
      max_width: optional(positiveInt, "In pixels (default: 2000)"),
      max_height: optional(positiveInt, "In pixels (default: 2000)"),
      max_base64_bytes: optional(positiveInt, "Length of the image's Base64 text (default: 5 MiB)")
    })
  )
})
