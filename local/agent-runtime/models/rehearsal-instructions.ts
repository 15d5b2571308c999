/*
 * Turns a plain text prompt into tool calls by pattern matching, without asking a model. The
 * prompt is cut into lines, and lines into parts at "then"; a part that opens with a known verb
 * starts an instruction, and other parts extend the one before. Only when all lines are collected
 * is each verb mapped to a tool and its arguments, because a file's content can span several
 * lines. Instructions that can't be interpreted are dropped without an error.
 */
import type { RequestedToolCall } from './model';

export type ToolCallInstruction = Pick<RequestedToolCall, 'name' | 'input'> & { says: string };

export const REHEARSAL_PHRASES = [
  'list FOLDER',
  'read FILE',
  'search TEXT',
  'write FILE: TEXT',
  'edit FILE: OLD => NEW',
  'run COMMAND',
  'start COMMAND',
  'wireframe TITLE: HTML',
  'delegate TITLE: TASK',
  'use TOOL {"argument": "value"}',
] as const;

/**
 * Each verb needs its own case in `readInstruction`. Without one, it would be treated like `use`,
 * with the first word as the tool's name.
 */
const VERBS = 'list|read|search|write|edit|run|start|wireframe|delegate|use';
const INSTRUCTION = new RegExp(
  `^\\s*(?:[-*]\\s+|\\d+[.)]\\s+)?(?:please\\s+)?(?<verb>${VERBS})\\s+(?<rest>.+)$`,
  'i',
);
/**
 * The lookahead leaves the verb in the next part, and "then" without a verb after it doesn't
 * split. The groups must not capture, because `split` would add captured text to the parts.
 */
const SEPARATOR = new RegExp(`(?:,|;|\\s+and)?\\s+then\\s+(?=(?:${VERBS})\\s)`, 'i');

/** Splits a text at the first colon that is followed by white space or ends the text. */
function splitAtColon(text: string): [string, string] | null {
  const match = /^(.+?):(?:\s+|$)([\s\S]*)$/.exec(text);
  return match ? [(match[1] ?? '').trim(), match[2] ?? ''] : null;
}

function withoutQuotes(text: string): string {
  // Removes quotes only if the same character stands at both ends.
  return text.trim().replace(/^(["'`])(.*)\1$/s, '$2');
}

function readInstruction(verb: string, rest: string): ToolCallInstruction | null {
  const word = withoutQuotes(rest);
  switch (verb.toLowerCase()) {
    case 'list':
      return { name: 'list_files', input: { path: word }, says: `Listing ${word}.` };
    case 'read':
      return { name: 'read_file', input: { file_path: word }, says: `Reading ${word}.` };
    case 'search':
      return { name: 'search_code', input: { query: word }, says: `Searching for ${word}.` };
    case 'run':
      // Uses `rest` instead of `word`, because quotes can belong to the command.
      return {
        name: 'project_shell',
        input: { command: rest.trim() },
        says: 'Running the command.',
      };
    case 'start':
      return {
        name: 'project_shell',
        input: { command: rest.trim(), run_in_background: true },
        says: 'Starting the command in the background.',
      };
    case 'write': {
      const parts = splitAtColon(rest);
      if (!parts) return null;
      const [file, content] = parts;
      return {
        name: 'write_file',
        input: {
          file_path: withoutQuotes(file),
          content: content.endsWith('\n') ? content : `${content}\n`,
        },
        says: `Writing ${file}.`,
      };
    }
    case 'edit': {
      const parts = splitAtColon(rest);
      const change = parts?.[1].split(/\s*=>\s*/);
      // Exactly one "=>" is required, so texts that contain the arrow themselves are rejected.
      if (!parts || change?.length !== 2) return null;
      return {
        name: 'edit_file',
        input: { file_path: withoutQuotes(parts[0]), old_text: change[0], new_text: change[1] },
        says: `Editing ${parts[0]}.`,
      };
    }
    case 'wireframe': {
      const parts = splitAtColon(rest);
      if (!parts) return null;
      const [title, html] = parts;
      return {
        name: 'wireframe_create',
        input: { title, summary_text: '', html },
        says: `Drawing ${title}.`,
      };
    }
    case 'delegate': {
      const parts = splitAtColon(rest);
      if (!parts) return null;
      const [title, task] = parts;
      return {
        name: 'delegate_task',
        input: { title, role: 'Helper', task },
        says: `Delegating “${title}” to another agent.`,
      };
    }
    default: {
      const match = /^([\w-]+)\s*(\{[\s\S]*\})?\s*$/.exec(rest);
      if (!match?.[1]) return null;
      try {
        // The pattern only lets through text in braces, so whatever parses is an object. Without
        // an argument, the input is empty.
        const input: unknown = JSON.parse(match[2] ?? '{}');
        return {
          name: match[1],
          input: input as Record<string, unknown>,
          says: `Using ${match[1]}.`,
        };
      } catch {
        return null;
      }
    }
  }
}

/** Parses a prompt such as "read a.txt then run ls". An instruction may continue on the next lines. */
export function parseToolCallsInPrompt(prompt: string): ToolCallInstruction[] {
  const instructions: { verb: string; rest: string }[] = [];
  for (const line of prompt.replaceAll('\r\n', '\n').split('\n')) {
    for (const [index, part] of line.split(SEPARATOR).entries()) {
      const { verb, rest } = INSTRUCTION.exec(part)?.groups ?? {};
      const previousInstruction = instructions.at(-1);
      if (verb && rest) {
        instructions.push({ verb, rest });
      } else if (previousInstruction) {
        // A part that doesn't begin with a verb continues the previous instruction. Restores the line break or “then”
        // at which the two were split.
        const separator = index === 0 ? '\n' : ' then ';
        // Changes the instruction already in the list, so further lines keep adding to it.
        previousInstruction.rest += separator + part;
      }
    }
  }
  // `trimEnd` drops blank lines collected after an instruction, and `?? []` removes unreadable
  // ones.
  return instructions.flatMap(({ verb, rest }) => readInstruction(verb, rest.trimEnd()) ?? []);
}
