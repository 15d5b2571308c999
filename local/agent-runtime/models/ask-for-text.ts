import type { AgentModel } from './model';

/** What a model makes of some material, without any tools. */
export async function generateTextWithModel(
  model: AgentModel,
  instructions: string,
  material: string,
  signal: AbortSignal,
): Promise<string> {
  let text = '';
  const messages = [{ role: 'user' as const, content: material }];
  for await (const part of model.step({ instructions, messages, tools: [], signal })) {
    if (part.type === 'text') text += part.text;
    else if (part.type === 'again') text = '';
  }
  return text.trim();
}
