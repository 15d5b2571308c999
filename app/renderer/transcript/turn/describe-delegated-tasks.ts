import { shortenTextWithEllipsis } from '../../../../base/common/truncate-text';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { parseToolCallArguments } from './tool-call-arguments';

export interface DelegatedAgent {
  name: string;
  reason: string;
  role: string;
  title: string;
}

export interface DelegatedTaskActivity {
  agents: DelegatedAgent[];
  reason: string;
  label: string;
}

const MAX_TASK_LENGTH = 80;

function firstLineOf(task: string): string {
  const line = task.split(/\r?\n/).find((text) => text.trim());
  return shortenTextWithEllipsis(line?.trim() ?? '', MAX_TASK_LENGTH);
}

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Returns the separator before an item of a list such as "one and two" or "one, two, and three". */
export const getListSeparator = (itemIndex: number, itemCount: number): string => {
  if (itemIndex === 0) return '';
  if (itemCount === 2) return ' and ';
  return itemIndex === itemCount - 1 ? ', and ' : ', ';
};
const joined = (parts: readonly string[]) =>
  parts.map((part, index) => getListSeparator(index, parts.length) + part).join('');

/**
 * Returns the subagent that a tool call has started. Returns null if the call did something else, or if its arguments
 * are unreadable.
 */
function readDelegatedAgent({ tool_name, raw_arguments_text }: ToolCall): DelegatedAgent | null {
  if (tool_name.toLowerCase() !== 'delegate_task') return null;
  const values = raw_arguments_text?.trim() ? parseToolCallArguments(raw_arguments_text) : {};
  if (!values) return null;
  const readText = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const role = readText(values.role);
  const title = readText(values.title);
  const task = firstLineOf(readText(values.task));
  // If a subagent has no role, its title is shown as its name. In this case, `reason` is its task if possible, so that
  // the title isn't shown twice.
  const reason = role ? title || task : task || title;
  return {
    role,
    title,
    name: capitalized(role || title || 'Background agent'),
    reason: capitalized(reason || 'Delegated task'),
  };
}

/**
 * Summarizes in one sentence the tool calls that started subagents. Returns null if any of the calls did something
 * else.
 */
export function delegatedTaskActivity(calls: readonly ToolCall[]): DelegatedTaskActivity | null {
  const agents = calls.map(readDelegatedAgent).filter((agent) => agent !== null);
  if (agents.length === 0 || agents.length < calls.length) return null;
  const reason = joined(agents.map((agent) => agent.reason));
  const names = joined(agents.map((agent) => agent.name));
  return { agents, reason, label: `Started ${names} — for ${reason}` };
}
