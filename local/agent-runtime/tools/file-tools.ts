/*
 * Provides the tools with which an agent reads, writes and edits project files. Reading records
 * which version and which lines the agent has seen, and changes are checked against this record,
 * so that the agent doesn't overwrite content it doesn't know. A change has two steps: planWrite
 * or planEdit makes the checks and computes the new bytes without writing, then carryOut saves the
 * old content, writes the file and updates the records. The tools must therefore share one
 * SeenFiles object.
 */
import { basename } from 'node:path';
import { z } from 'zod';
import { convertPictureForModel } from '../models/model-picture';
import {
  type AgentTool,
  defineTool,
  type PlannedChange,
  type ToolAnswer,
  type ToolCallContext,
} from './agent-tool';
import { createDiff, type FileDiff } from './changed-files';
import { openFileInside, ToolRefusal } from './contained-path';
import type { PreviousFileContents } from './previous-file-contents';
import {
  MAX_FILE_BYTES,
  readBytes,
  readContentToBeReplaced,
  writeProjectFile,
} from './project-files';
import { countLines, lineRangeInput, readLineRangeForAgent } from './read-line-range';
import type { SeenFiles } from './seen-files';
import { ALL_LINES, adjustSeenLinesAfterEdit, findUnseenLines, type LineRange } from './seen-lines';
import { describeSimilarLines } from './similar-lines';
import {
  createTextDecoder,
  decodeTextFile,
  type Encoding,
  encodeChangedText,
  toUnixLineEndings,
} from './text-encoding';

/**
 * The largest piece, 262,144 bytes, that one read of a large file delivers.
 */
const PIECE_BYTES = 256 * 1024;

const filePath = z.string().min(1).describe('Path relative to the project.');
/**
 * Both changing tools use this same subject, so a permanent permission for one also covers the
 * other.
 */
const change = { reach: 'project', subject: 'Changes to files of this project' } as const;

const writeInput = z.object({
  file_path: filePath,
  content: z.string(),
  content_encoding: z
    .enum(['utf-8', 'base64'])
    .default('utf-8')
    .describe('Use base64 for binary files.'),
  fail_if_exists: z.boolean().default(false).describe('Never overwrite an existing file.'),
});
/**
 * The old text must not be empty: splitting a text at an empty string cuts it into single
 * characters, which would look like many matches.
 */
const editInput = z.object({
  file_path: filePath,
  old_text: z.string().min(1),
  new_text: z.string(),
  replace_all: z.boolean().default(false),
});

const createNotTextError = (path: string) => new ToolRefusal(`${path} is not a text file.`);

/** Reads a text file in chunks, so that even files that don't fit into memory can be read. */
async function* readTextInChunks(
  folder: string,
  path: string,
  signal: AbortSignal,
): AsyncGenerator<string> {
  // The stream closes the file when it ends, fails or is abandoned by the reader, so no explicit
  // close is needed here.
  const file = await openFileInside(folder, path);
  let decode: ((piece: Buffer) => string) | undefined;
  for await (const piece of file.createReadStream({ highWaterMark: PIECE_BYTES, signal })) {
    // The first piece decides the encoding, and the same decoder then handles all later pieces.
    decode ??= createTextDecoder(piece).read;
    const text = decode(piece);
    // Looks at the decoded text and not at the bytes, because UTF-16 stores plain ASCII letters
    // with a zero byte. Earlier pieces may already have been passed on when this refusal comes.
    if (text.includes('\0')) throw createNotTextError(path);
    yield text;
  }
}

async function sizeOf(folder: string, path: string): Promise<number> {
  const file = await openFileInside(folder, path);
  try {
    return (await file.stat()).size;
  } finally {
    await file.close();
  }
}

/**
 * Returns an empty string if there is nothing to tell the agent. The note follows the file's text
 * in the answer but isn't part of the file.
 */
function encodingNote(encoding: Encoding | undefined): string {
  if (encoding === 'windows-1252') return '\n[The file is encoded as windows-1252.]';
  if (encoding !== 'unknown') return '';
  return '\n[The file is in an unknown encoding, so non-ASCII characters may look wrong. You can keep them, but not add others.]';
}

/** Returns a picture or PDF document for a model that accepts them. Returns null for other files. */
async function createModelFile(path: string, bytes: Buffer): Promise<ToolAnswer | null> {
  const filename = basename(path);
  // Recognizes a PDF by its first five bytes, whatever the file is called. Reading them as latin1
  // works for any byte values.
  if (bytes.subarray(0, 5).toString('latin1') === '%PDF-') {
    const document = { data: bytes.toString('base64'), mediaType: 'application/pdf', filename };
    return { text: `The document ${path}:`, files: [document], summary: 'document' };
  }
  const picture = await convertPictureForModel(bytes);
  if (!picture) return null;
  return { text: `The picture ${path}:`, files: [{ ...picture, filename }], summary: 'picture' };
}

/**
 * A planned change that carryOut can perform. A null in before means that the file doesn't exist
 * yet, which differs from an empty file.
 */
interface FileChange extends PlannedChange {
  /**
   * The ranges of lines that the agent knows after the change. Null if the agent hasn't read the file, or only an older
   * version of it.
   */
  known: readonly LineRange[] | null;
  /**
   * Creates the answer after the write, because it needs the path that writeProjectFile returns.
   */
  answer(written: string): ToolAnswer;
}

/** Formats the number of changed lines, for example as "+3 -1". */
const formatLineCounts = ({ additions, deletions }: FileDiff): string =>
  [additions && `+${additions}`, deletions && `-${deletions}`].filter(Boolean).join(' ');

/**
 * Counts breaks, not lines: "a" gives 0, and "a\n" gives 1.
 */
const lineBreaks = (text: string): number => text.split('\n').length - 1;

/**
 * Returns which lines of a file the agent knows after an edit has replaced every `oldText` with `newText`.
 * `unchangedParts` contains the text before, between and after the replaced passages.
 */
function findKnownLinesAfterEdit(
  seenLines: readonly LineRange[],
  unchangedParts: readonly string[],
  oldText: string,
  newText: string,
): readonly LineRange[] {
  const replacedRanges: LineRange[] = [];
  let line = 1;
  // The last part has no replaced passage after it: two matches give three parts.
  for (const part of unchangedParts.slice(0, -1)) {
    const firstLine = line + lineBreaks(part);
    const lastLine = firstLine + lineBreaks(oldText);
    replacedRanges.push([firstLine, lastLine]);
    // The next part starts on the line where this passage ends, so two passages on one line get
    // the same line number.
    line = lastLine;
  }
  let updatedLines = seenLines;
  // Starts with the last passage, because each replacement changes the line numbers of everything after it.
  for (const replaced of replacedRanges.toReversed()) {
    // A text with two line breaks covers three lines, hence the 1 added. If it replaces the range
    // 2 to 3, the lines after it move down by one.
    updatedLines = adjustSeenLinesAfterEdit(updatedLines, replaced, lineBreaks(newText) + 1);
  }
  return updatedLines;
}

function createUnreadLinesError(path: string, unread: readonly LineRange[]): ToolRefusal {
  const unreadRanges = unread.map(([first, last]) =>
    first === last ? `${first}` : `${first} to ${last}`,
  );
  return new ToolRefusal(
    `Nothing was written: ${path} has lines that you have not read and would lose (lines ${unreadRanges.join(', ')}). Read them first, or change only a part of the file with edit_file. If you don't need the old content, delete the file with a command first.`,
  );
}

export function createFileTools(
  seenFiles: SeenFiles,
  previousContents: PreviousFileContents,
): AgentTool[] {
  const outdated = (path: string) =>
    new ToolRefusal(
      `${path} has changed since you read it. Nothing was written. Read it again, then make your change.`,
    );

  async function carryOut(
    { path, before, after, known, answer }: FileChange,
    context: ToolCallContext,
  ): Promise<ToolAnswer> {
    // Saves the old content before the write, so that an error while saving leaves the file
    // untouched. For a new file there is nothing to save, and isKept is false.
    const isKept = before !== null && (await previousContents.save(before));
    const writtenPath = await writeProjectFile(context.folder, path, before, after);
    // Runs only after a successful write, so a failed one is not listed as a change.
    context.changes.recordPreviousContent(writtenPath, before, isKept);
    // With null, nothing is recorded: an edit based on an outdated version must not make the file
    // count as read. An empty list of ranges is still recorded.
    if (known) await seenFiles.recordRead(context, path, after, known);
    return answer(writtenPath);
  }

  async function planWrite(
    { file_path, content, content_encoding, fail_if_exists }: z.output<typeof writeInput>,
    context: ToolCallContext,
  ): Promise<FileChange> {
    const previousContent = await readContentToBeReplaced(context.folder, file_path);
    // Stays null for a file that doesn't exist, so the checks below let a new file pass.
    const knownVersion =
      previousContent && (await seenFiles.compareVersion(context, file_path, previousContent));
    if (knownVersion === 'outdated') throw outdated(file_path);
    // An existing empty file is refused here too, because an empty buffer counts as true.
    if (previousContent && fail_if_exists) throw new ToolRefusal(`${file_path} exists already.`);
    // Checks the length, because an empty file has no content to lose and needs no reading first.
    if (previousContent?.length && knownVersion === 'never-read') {
      throw new ToolRefusal(`${file_path} exists already. Read it before you replace it.`);
    }
    // Null for a new file and for one that isn't text. Content that isn't text has no lines to
    // check, so there the version checks above decide alone.
    const stored = previousContent && decodeTextFile(previousContent);
    if (stored) {
      const knownLines = await seenFiles.getKnownLines(context, file_path);
      const unreadLines = findUnseenLines(knownLines, [1, countLines(stored.text)]);
      if (unreadLines.length > 0) throw createUnreadLinesError(file_path, unreadLines);
    }
    let newContent: Buffer;
    let size: number;
    let unit: string;
    if (content_encoding === 'base64') {
      // Buffer.from skips invalid characters without an error, so bad input would otherwise be
      // written as wrong bytes.
      if (!z.base64().safeParse(content).success)
        throw new ToolRefusal('The content is not valid base64.');
      newContent = Buffer.from(content, 'base64');
      size = newContent.length;
      unit = 'byte';
    } else {
      // A replaced text file keeps its encoding and line ends. Other files are written as UTF-8.
      newContent = stored ? encodeChangedText(stored, content) : Buffer.from(content);
      size = countLines(content);
      unit = 'line';
    }
    const summary = `${size} ${unit}${size === 1 ? '' : 's'}`;
    const answer = (written: string) => ({ text: `Wrote ${written}.`, summary });
    // The agent supplied the whole content, so it knows all lines afterwards.
    return {
      path: file_path,
      before: previousContent,
      after: newContent,
      known: ALL_LINES,
      answer,
    };
  }

  async function planEdit(
    { file_path, old_text, new_text, replace_all }: z.output<typeof editInput>,
    context: ToolCallContext,
  ): Promise<FileChange> {
    const previousContent = await readContentToBeReplaced(context.folder, file_path);
    // Only a missing file is refused here. An empty file goes on and fails below, because it can't
    // contain the old text.
    if (!previousContent) throw new ToolRefusal(`${file_path} does not exist.`);
    const stored = decodeTextFile(previousContent);
    if (!stored) throw createNotTextError(file_path);
    // The comparison uses \n on both sides, so an old text with \n also matches a file with \r\n.
    // The file's own line ends return in encodeChangedText.
    const text = toUnixLineEndings(stored.text);
    const oldText = toUnixLineEndings(old_text);
    const newText = toUnixLineEndings(new_text);
    // Matches don't overlap: "aaa" split at "aa" gives two parts, so it counts as one match.
    const parts = text.split(oldText);
    const matchCount = parts.length - 1;
    if (matchCount === 0) {
      const hint = describeSimilarLines(text, oldText);
      throw new ToolRefusal(`${file_path} does not contain the old text. ${hint}`.trim());
    }
    const knownVersion = await seenFiles.compareVersion(context, file_path, previousContent);
    // Refuses the edit if the old text occurs several times and the agent has read an outdated version. A single
    // occurrence can safely be replaced.
    if (matchCount > 1 && knownVersion === 'outdated') throw outdated(file_path);
    if (matchCount > 1 && !replace_all) {
      throw new ToolRefusal(
        `${file_path} contains old_text ${matchCount} times. Add surrounding text to make old_text unique.`,
      );
    }
    // Joining inserts the new text literally. With String.replace, a sequence such as "$&" in it
    // would have a special meaning.
    const changed = parts.join(newText);
    // Refuses characters that the file's encoding can't hold. This happens during planning, so
    // nothing has been written yet.
    const newContent = encodeChangedText(stored, changed);
    const passages = `${matchCount} ${matchCount === 1 ? 'passage' : 'passages'}`;
    const answer = (written: string) => ({
      text: `Replaced ${passages} in ${written}.`,
      summary: formatLineCounts(createDiff(file_path, text, changed)),
    });
    // Known lines can only be carried over from the version that is being edited. After an edit of
    // an unread or outdated file, they stay null.
    const lines =
      knownVersion === 'current' ? await seenFiles.getKnownLines(context, file_path) : null;
    return {
      path: file_path,
      before: previousContent,
      after: newContent,
      answer,
      known: lines && findKnownLinesAfterEdit(lines, parts, oldText, newText),
    };
  }

  return [
    defineTool({
      name: 'read_file',
      description:
        'Read a text file of the project, or some of its lines. Pictures and PDFs are shown to you.',
      onlyReads: true,
      input: z.object({
        file_path: filePath,
        ...lineRangeInput,
      }),
      view: ({ file_path }) => ({ verb: 'Read', target: file_path }),
      async run({ file_path, ...lines }, context) {
        const { folder, signal } = context;
        // A file above the limit is read in pieces. Nothing is recorded as seen in this case.
        if ((await sizeOf(folder, file_path)) > MAX_FILE_BYTES) {
          const pieces = readTextInChunks(folder, file_path, signal);
          return await readLineRangeForAgent({ name: file_path, pieces }, lines);
        }
        const bytes = await readBytes(folder, file_path);
        const stored = decodeTextFile(bytes);
        // Some PDFs can be decoded as text, so their beginning is checked as well. Otherwise the
        // model would get the PDF's source instead of the document.
        const isText = stored !== null && !stored.text.startsWith('%PDF-');
        // Records the version without line ranges, so that a file that isn't text can be replaced
        // later. This happens even if the model can't see the file.
        if (!isText) await seenFiles.recordRead(context, file_path, bytes);
        const file = !isText && context.seesFiles ? await createModelFile(file_path, bytes) : null;
        if (file) return file;
        // Reached without text if the bytes are no picture or PDF, or if the model accepts no
        // files. A PDF that can be decoded is then shown as text.
        if (!stored) throw createNotTextError(file_path);
        const { text, encoding } = stored;
        const { shown, ...answer } = await readLineRangeForAgent(
          {
            name: file_path,
            pieces: [text],
            total: countLines(text),
            // Tells the agent whether the file ends with a line break, so that it preserves this when rewriting the
            // file.
            end: lines.offset === 1 && text.endsWith('\n') ? '\n' : '',
          },
          lines,
        );
        // Records only the lines that the answer contains, together with the bytes they came from.
        // If the file changes later, the comparison finds a different version.
        await seenFiles.recordRead(context, file_path, bytes, shown);
        return { ...answer, text: answer.text + encodingNote(encoding) };
      },
    }),
    defineTool({
      name: 'write_file',
      description:
        'Write a file of the project. Before you replace a file, read all of it. Its encoding and line endings are kept.',
      input: writeInput,
      view: ({ file_path }) => ({ verb: 'Write', target: file_path, file: file_path, ...change }),
      plan: planWrite,
      // Plans again and doesn't reuse an earlier plan, so the checks apply to the file as it is
      // when the tool runs.
      run: async (input, context) => carryOut(await planWrite(input, context), context),
    }),
    defineTool({
      name: 'edit_file',
      description:
        'Replace text in a file. The file must contain old_text exactly once, unless you set replace_all.',
      input: editInput,
      view: ({ file_path }) => ({ verb: 'Edit', target: file_path, file: file_path, ...change }),
      plan: planEdit,
      // A refusal in planEdit ends the call before carryOut starts, so neither the file nor the
      // records change.
      run: async (input, context) => carryOut(await planEdit(input, context), context),
    }),
  ];
}
