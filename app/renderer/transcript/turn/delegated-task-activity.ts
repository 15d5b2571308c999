/*
 * Turns a list of tool calls into one sentence about the agents that they started. Each call is
 * read into a name and a reason, and these are then joined into two lists. A single call that
 * can't be read as a started agent makes the whole result null.
 */
import { shortenTextWithEllipsis } from '../../../../base/common/truncate-text';
import type { ToolCall } from '../../conversation/rows/timeline-block';
import { toolCallArguments } from './tool-call-arguments';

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

const LONGEST_TASK = 80;

function firstLineOf(task: string): string {
  const line = task.split(/\r?\n/).find((text) => text.trim());
  return shortenTextWithEllipsis(line?.trim() ?? '', LONGEST_TASK);
}

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** "one", "one and two", "one, two, and three". */
export const separatorBefore = (place: number, count: number): string => {
  // Three items get "", ", " and ", and "; two items get "" and " and ".
  if (place === 0) return '';
  if (count === 2) return ' and ';
  return place === count - 1 ? ', and ' : ', ';
};
const joined = (parts: readonly string[]) =>
  parts.map((part, place) => separatorBefore(place, parts.length) + part).join('');

function agentOf({ tool_name, raw_arguments_text }: ToolCall): DelegatedAgent | null {
  if (tool_name.toLowerCase() !== 'delegate_task') return null;
  // Blank arguments count as an empty object, so the call still gives an agent with the default
  // texts. Unreadable arguments give null.
  const values = raw_arguments_text?.trim() ? toolCallArguments(raw_arguments_text) : {};
  if (!values) return null;
  const [role = '', title = '', task = ''] = [values.role, values.title, values.task].map(
    (value) => (typeof value === 'string' ? value.trim() : ''),
  );
  const line = firstLineOf(task);
  // Without a role, the title becomes the name, so the reason prefers the task to avoid repeating
  // the title. With a role, the title is free to be the reason.
  return {
    role,
    title,
    name: capitalized(role || title || 'Background agent'),
    reason: capitalized((role ? title || line : line || title) || 'Delegated task'),
  };
}

/** One sentence for calls that do nothing but start agents; null for all others. */
export function delegatedTaskActivity(calls: readonly ToolCall[]): DelegatedTaskActivity | null {
  const agents = calls.map(agentOf).filter((agent) => agent !== null);
  // The comparison works because `agentOf` returns null for calls that don't fit, and the filter
  // removes them.
  if (agents.length === 0 || agents.length < calls.length) return null;
  const reason = joined(agents.map((agent) => agent.reason));
  const names = joined(agents.map((agent) => agent.name));
  return { agents, reason, label: `Started ${names} — for ${reason}` };
}
