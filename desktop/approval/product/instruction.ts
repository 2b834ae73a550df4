// Whether the user has asked for a picture, in the words that people use.

const REFUSED = [
  /(不要|无需|不用|禁止|别|不必)\s*((再|自动|额外|给我|帮我|自行)\s*)*(生图|配图|插图|生成|画图)/,
  /\b(no|without|do not|don't)\s+((any|a|an|the|automatically|generate|add|include|draw|create)\s+)*(image|illustration|diagram|picture)s?\b/i
]

const REQUESTED = [
  /(^|[，。；\n])\s*(生图|配图|插图)\s*([，。；\n]|$)/,
  /(请|帮我|并|同时|顺便|需要|想要|给.{0,16})(做个|加个|加上)?(生图|配图|插图)/,
  /画[一张个图]|(生成|绘制).{0,12}(图片|插画|示意图|流程图)/,
  /(插入|加上|添加|放入|[配加][一几两三多][张幅]).{0,12}(图|插画)/,
  /[把将].{0,12}(图|插画)片?(插入|添加|放入|加)/,
  /\b(generate|create|draw|add|insert|include|make)\b.{0,45}\b(image|illustration|diagram|picture|figure)s?\b/i
]

const EXISTING = [
  /(这张|那张|已有|现有|之前生成的|刚生成的|上传的).{0,12}(图|插画)/,
  /\b(existing|uploaded|previously generated)\b.{0,18}\b(image|picture|figure)\b/i
]

const matches = (patterns: readonly RegExp[], text: string) => patterns.some((pattern) => pattern.test(text))

export const imageRequested = (instruction: string) => !matches(REFUSED, instruction) && matches(REQUESTED, instruction)

/** A picture that is there already need not be made. */
export const speaksOfExistingImage = (instruction: string) => matches(EXISTING, instruction)
