/*
 * Gives the agent tools to create, update, read and list wireframes, and gives the desktop a
 * preview of one. Creating and updating both end in `saveWireframe`, which writes the file,
 * records its new version and shows a reference in the transcript. The tools share one
 * `SeenFiles`: reading and saving record a file's version there, and an update compares the file
 * with it before replacing anything. Reading back goes through `findWireframe`, so a file without
 * a valid header is refused in the same way everywhere.
 */
import { readdir } from 'node:fs/promises';
import type {
  PreviewWireframeParams,
  PreviewWireframeResult,
  WireframeArtifactRef,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/wireframe';
import { z } from 'zod';
import { type AgentTool, defineTool, type ToolAnswer, type ToolCallContext } from './agent-tool';
import { resolvePathInside, ToolRefusal } from './contained-path';
import { readBytes, readContentToBeReplaced, readText, writeProjectFile } from './project-files';
import type { SeenFiles } from './seen-files';
import {
  createWireframeId,
  formatWireframe,
  getWireframePath,
  hashWireframe,
  parseWireframe,
  WIREFRAME_FOLDER,
  WIREFRAME_SCHEMA_VERSION,
  type Wireframe,
  type WireframeHeader,
} from './wireframe-file';

const LARGEST_WIREFRAME = 2 * 1024 * 1024;
/**
 * The limit counts UTF-8 bytes, not characters, so “ö” counts as two. It covers only the document,
 * as the header line is added later.
 */
const html = z
  .string()
  .min(1)
  .refine((text) => Buffer.byteLength(text) <= LARGEST_WIREFRAME, 'larger than 2 MiB')
  .describe(
    'A complete HTML document that includes its styles. Scripts and remote files don’t load.',
  );

/** Describes a wireframe without its HTML, for the desktop and the transcript. */
function createWireframeReference(
  folder: string,
  path: string,
  wireframe: Wireframe,
): WireframeArtifactRef {
  // `scopeId` and `gitState` stay empty, because neither the header nor the file's content
  // supplies them.
  const { header, contentHash } = wireframe;
  return {
    schemaVersion: header.schema_version,
    kind: 'wireframe',
    format: 'html',
    scopeId: '',
    artifactId: header.artifact_id,
    path,
    title: header.title,
    summaryText: header.summary_text,
    revision: header.revision,
    contentHash,
    gitState: '',
    updatedAt: header.updated_at,
    projectPath: folder,
  };
}

/** Converts the property names of a wireframe reference to snake case for the transcript. */
function shownRef(ref: WireframeArtifactRef): Record<string, unknown> {
  // Turns `artifactId` into `artifact_id`, for example. Only the keys of the top level change,
  // which is enough because a reference has no nested objects.
  return Object.fromEntries(
    Object.entries(ref).map(([key, value]) => [
      key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`),
      value,
    ]),
  );
}

/**
 * Errors from reading the file pass through unchanged. `previewWireframe` relies on this to tell a
 * refusal from other failures.
 */
async function findWireframe(folder: string, path: string): Promise<Wireframe> {
  const wireframe = parseWireframe(await readText(folder, path));
  if (!wireframe) throw new ToolRefusal(`${path} is not a wireframe.`);
  return wireframe;
}

/** Writes a wireframe to its file, and shows it in the transcript. */
async function saveWireframe(
  properties: Omit<WireframeHeader, 'schema_version' | 'updated_at'>,
  document: string,
  previousContent: Buffer | null,
  seenFiles: SeenFiles,
  context: ToolCallContext,
): Promise<ToolAnswer> {
  const { folder, timeline } = context;
  const { artifact_id, revision } = properties;
  // The version and the time are set after the spread, so callers choose neither.
  const header: WireframeHeader = {
    ...properties,
    schema_version: WIREFRAME_SCHEMA_VERSION,
    updated_at: new Date().toISOString(),
  };
  const bytes = Buffer.from(formatWireframe(header, document));
  const path = await writeProjectFile(
    folder,
    getWireframePath(artifact_id),
    previousContent,
    bytes,
  );
  // Records the bytes that were just written, header included. Otherwise, the agent's own save
  // would look like somebody else's change at its next update.
  await seenFiles.recordRead(context, path, bytes);
  // Hashes the document without its header, as `parseWireframe` does, so a later preview of the
  // same file gets the same `contentHash`.
  const wireframe = { header, html: document, contentHash: hashWireframe(document) };
  timeline.show('wireframe_artifact', {
    ref: shownRef(createWireframeReference(folder, path, wireframe)),
  });
  return {
    text: `Saved wireframe ${artifact_id}, revision ${revision}, in ${path}.`,
    summary: `revision ${revision}`,
  };
}

/**
 * Shared by the views of the two tools that write. The other two set `onlyReads` instead.
 */
const change = { reach: 'project', subject: 'Changes to files of this project' } as const;

export const createWireframeTools = (seenFiles: SeenFiles): AgentTool[] => [
  defineTool({
    name: 'wireframe_create',
    description: 'Create a wireframe: an HTML mock-up of a screen that the user can preview.',
    input: z.object({
      title: z.string().trim().min(1).max(200),
      summary_text: z
        .string()
        .max(1_000)
        .default('')
        .describe('What the screen is for, in one or two sentences.'),
      html,
    }),
    view: ({ title }) => ({ verb: 'Create', target: title, ...change }),
    plan: async (input) => ({
      path: getWireframePath(createWireframeId(input.title)),
      before: null,
      after: Buffer.from(input.html),
    }),
    async run(input, context) {
      // If the folder cannot be listed, for instance because no wireframe exists yet, no name
      // counts as taken. The `catch` covers only `readdir`: if `resolvePathInside` fails, the call
      // still ends with its error.
      const existingNames = await readdir(
        await resolvePathInside(context.folder, WIREFRAME_FOLDER),
      ).catch(() => [] as string[]);
      const baseId = createWireframeId(input.title);
      let artifactId = baseId;
      let number = 1;
      // Any file with the name blocks it, even if it isn't a wireframe. If `sign-in.html` and
      // `sign-in-2.html` exist, the title “Sign in” gets the ID `sign-in-3`.
      while (existingNames.includes(`${artifactId}.html`)) {
        number++;
        artifactId = `${baseId}-${number}`;
      }
      const { title, summary_text } = input;
      const header = { artifact_id: artifactId, title, summary_text, revision: 1 };
      // `null` states that there is no previous content, in contrast to an update.
      return saveWireframe(header, input.html, null, seenFiles, context);
    },
  }),
  defineTool({
    name: 'wireframe_update',
    description: 'Replace the entire contents of a wireframe. Read the current contents first.',
    input: z.object({
      artifact_id: z.string(),
      expected_revision: z.int().describe('The revision of the wireframe that you last read.'),
      title: z.string().trim().min(1).max(200).optional(),
      summary_text: z.string().max(1_000).optional(),
      html,
    }),
    view: ({ artifact_id }) => ({ verb: 'Update', target: artifact_id, ...change }),
    async plan(input, { folder }) {
      const path = getWireframePath(input.artifact_id);
      // Takes the document without its header line. `after` has none either, so the two can be
      // compared without differences in revision or time.
      const before = Buffer.from((await findWireframe(folder, path)).html);
      return { path, before, after: Buffer.from(input.html) };
    },
    async run(input, context) {
      const path = getWireframePath(input.artifact_id);
      const { header } = await findWireframe(context.folder, path);
      // Any difference refuses the call, so an agent that read revision 2 cannot replace revision
      // 3.
      if (header.revision !== input.expected_revision) {
        throw new ToolRefusal(
          `Nothing was changed: the wireframe now has revision ${header.revision}. Read it again first.`,
        );
      }
      // These are the bytes of the whole file, because the recorded version includes the header
      // line too.
      const previousContent = await readContentToBeReplaced(context.folder, path);
      // The revision only grows when a tool saves. An edit by hand can leave it as it was, and
      // this comparison of the content catches that.
      if (
        previousContent &&
        (await seenFiles.compareVersion(context, path, previousContent)) !== 'current'
      ) {
        throw new ToolRefusal(
          'Somebody has changed the wireframe. Read it, then make your change.',
        );
      }
      // Only an omitted property keeps its old value: an empty `summary_text` clears the summary,
      // because `??` doesn't replace an empty string. The document is replaced in full.
      return saveWireframe(
        {
          artifact_id: header.artifact_id,
          title: input.title ?? header.title,
          summary_text: input.summary_text ?? header.summary_text,
          revision: header.revision + 1,
        },
        input.html,
        previousContent,
        seenFiles,
        context,
      );
    },
  }),
  defineTool({
    name: 'wireframe_authoring_read',
    description: 'Read a wireframe’s HTML before you change it.',
    onlyReads: true,
    input: z.object({ artifact_id: z.string() }),
    view: ({ artifact_id }) => ({ verb: 'Read', target: getWireframePath(artifact_id) }),
    async run({ artifact_id }, context) {
      const path = getWireframePath(artifact_id);
      // Records the file's version before reading its content. If the file changes in between, the agent has to read it
      // again.
      await seenFiles.recordRead(context, path, await readBytes(context.folder, path));
      const wireframe = await findWireframe(context.folder, path);
      return {
        text: `Revision ${wireframe.header.revision}:\n${wireframe.html}`,
        summary: `revision ${wireframe.header.revision}`,
      };
    },
  }),
  defineTool({
    name: 'wireframe_list',
    description: 'List the wireframes of the project.',
    onlyReads: true,
    input: z.object({}),
    view: () => ({ verb: 'List', target: 'wireframes' }),
    async run(_, { folder }) {
      const wireframeFolder = await resolvePathInside(folder, WIREFRAME_FOLDER);
      // A folder that cannot be listed gives an empty list, and therefore the text “There are no
      // wireframes.”
      const names = await readdir(wireframeFolder).catch(() => [] as string[]);
      // `Promise.all` keeps the order of the sorted names, whichever file is read first.
      const lines = await Promise.all(
        names
          .filter((name) => name.endsWith('.html'))
          .sort()
          .map(async (name) => {
            // Catches errors for each file separately. Otherwise, a single unreadable file would
            // make the whole list fail.
            const parsedWireframe = await findWireframe(
              folder,
              `${WIREFRAME_FOLDER}/${name}`,
            ).catch(() => null);
            if (!parsedWireframe) return `The file ${name} is not a wireframe.`;
            const { artifact_id, title, revision } = parsedWireframe.header;
            return `${artifact_id}: ${title}, revision ${revision}`;
          }),
      );
      // The number of items includes the files that are not wireframes, since each of them has a
      // line as well.
      return {
        text: lines.join('\n') || 'There are no wireframes.',
        summary: `${lines.length} items`,
      };
    },
  }),
];

/**
 * Returns a wireframe for the desktop to display. `folder` is null if the project isn't one that the desktop has
 * registered.
 */
export async function previewWireframe(
  params: PreviewWireframeParams,
  folder: string | null,
): Promise<PreviewWireframeResult> {
  // Failures are returned as results rather than thrown, and the desktop may retry only where the
  // third argument says so.
  const refuse = (code: string, message: string, retryable = false): PreviewWireframeResult => ({
    success: false,
    html: '',
    ref: undefined,
    error: { code, message, retryable },
  });
  if (!folder) return refuse('project_not_registered', 'The project is not open on this computer.');
  try {
    // An empty `path` falls back to the path made from the ID.
    const path = params.path || getWireframePath(params.artifactId);
    const wireframe = await findWireframe(folder, path);
    const { revision } = wireframe.header;
    // Refuses only if the file is older than expected. With revision 3 in the file, an expected 4
    // is refused, while an expected 2 shows revision 3.
    if (params.expectedRevision > revision) {
      return refuse('wireframe_changed', 'This version of the wireframe no longer exists.');
    }
    return {
      success: true,
      html: wireframe.html,
      ref: createWireframeReference(folder, path, wireframe),
      error: undefined,
    };
  } catch (error) {
    // The message of a refusal is passed on, and trying again is not suggested. Other errors get a
    // general message without details and count as retryable.
    if (error instanceof ToolRefusal) return refuse('wireframe_unavailable', error.message);
    return refuse('wireframe_unavailable', 'The wireframe could not be read.', true);
  }
}
