import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { commandFromArguments, toolCallArguments } from './tool-call-arguments';

/** What a call was told and what came of it, as it was. */
export interface ToolCallDetails {
  command: string;
  output: string;
  error: string;
}

/** That a file was written, the row says itself. */
function writtenText({ status, raw_arguments_text }: ToolCall): string | undefined {
  const { file_path, content, new_text, content_encoding } =
    toolCallArguments(raw_arguments_text) ?? {};
  if (status !== 'completed' || !file_path || content_encoding) return undefined;
  return [content, new_text].find((text) => typeof text === 'string');
}

export function toolCallDetails(call: ToolCall): ToolCallDetails | null {
  const details = {
    command: commandFromArguments(call.raw_arguments_text),
    output: (writtenText(call) ?? call.raw_result_excerpt ?? '').trimEnd(),
    error: call.raw_error_excerpt ?? '',
  };
  return Object.values(details).some(hasText) ? details : null;
}

/** A text as a block of code, whatever fences it holds itself. */
export function fencedCode(text: string, language: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text.trimEnd()}\n${fence}`;
}

export function toolErrorText(excerpt: string): { heading: string; message: string } {
  const asItIs = { heading: '', message: excerpt };
  try {
    const value: unknown = JSON.parse(excerpt);
    if (!isRecord(value)) return asItIs;
    const message = [value.description, value.message].find(hasText);
    const { title } = value;
    const heading = hasText(title) && !/^\s*error\s*$/i.test(title) ? title : '';
    return message ? { heading, message } : asItIs;
  } catch {
    return asItIs;
  }
}
