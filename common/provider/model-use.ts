const otherUse = /embed|rerank|moderation|transcri|(^|\W)(bge|dall-e|tts|whisper)/i

/** Whether one can talk with a model, judging by its id. Services also list models for other uses. */
export const isChatModel = (modelID: string) => !otherUse.test(modelID)
