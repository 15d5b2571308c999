import type { AgentModel } from './model';

/** Lets a model write a text that is based on the given source text. The model can't use any tools. */
export async function generateTextWithModel(
  model: AgentModel,
  instructions: string,
  sourceText: string,
  signal: AbortSignal,
): Promise<string> {
  let text = '';
  const messages = [{ role: 'user' as const, content: sourceText }];
  for await (const part of model.step({ instructions, messages, tools: [], signal })) {
    if (part.type === 'text') text += part.text;
    // After an interruption, the model begins its answer again from the start.
    else if (part.type === 'again') text = '';
  }
  return text.trim();
}
