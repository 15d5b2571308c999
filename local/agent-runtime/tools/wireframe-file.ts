/*
 * Defines how a wireframe is stored as text: one HTML comment with JSON properties, then the
 * document itself. `formatWireframe` and `parseWireframe` are counterparts, so a change to the
 * header line must be made in both.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { createSlug } from '../../../base/common/slug';

/**
 * The folder for wireframes. These are HTML files in the project, and the first line of each contains its properties.
 */
export const WIREFRAME_FOLDER = 'wireframes';
export const WIREFRAME_SCHEMA_VERSION = 1;

/**
 * `artifact_id` becomes a file name, so it allows neither slashes nor dots, and at most 80
 * characters.
 */
const headerSchema = z.object({
  schema_version: z.literal(WIREFRAME_SCHEMA_VERSION),
  artifact_id: z.string().regex(/^[a-z0-9][a-z0-9-]{0,79}$/),
  title: z.string().min(1),
  summary_text: z.string(),
  revision: z.int().min(1),
  updated_at: z.string(),
});

export type WireframeHeader = z.infer<typeof headerSchema>;
export interface Wireframe {
  header: WireframeHeader;
  html: string;
  contentHash: string;
}

/**
 * Without the `m` flag, `^` matches only at the start of the text, so a header further down
 * doesn't count.
 */
const HEADER = /^<!-- wireframe (\{.*\}) -->\n/;

export function getWireframePath(artifactId: string): string {
  return `${WIREFRAME_FOLDER}/${artifactId}.html`;
}

/**
 * Covers only the document, so a new title or revision alone leaves the hash unchanged.
 */
export function hashWireframe(html: string): string {
  return createHash('sha256').update(html).digest('hex');
}

export function parseWireframe(text: string): Wireframe | null {
  const match = HEADER.exec(text);
  if (!match?.[1]) return null;
  try {
    const header = headerSchema.parse(JSON.parse(match[1]));
    const html = text.slice(match[0].length);
    return { header, html, contentHash: hashWireframe(html) };
  } catch {
    return null;
  }
}

export function formatWireframe(header: WireframeHeader, html: string): string {
  // Angle brackets in the title must not end the HTML comment.
  const json = JSON.stringify(header).replaceAll('<', '\\u003c').replaceAll('>', '\\u003e');
  return `<!-- wireframe ${json} -->\n${html}`;
}

/**
 * A title such as “設定” leaves an empty slug, hence the fallback.
 */
export const createWireframeId = (title: string): string => createSlug(title, 60) || 'wireframe';
