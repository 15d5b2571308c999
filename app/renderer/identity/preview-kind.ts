/**
 * Decides how a file is previewed, from its name and its MIME type. Two tables of space-separated
 * names become maps when the module loads, and previewKindFor looks up the normalized type and
 * extension in them. A verified type overrides the name; otherwise, the name comes first and the
 * type is the fallback.
 */
export type PreviewKind =
  'markdown' | 'pdf' | 'docx' | 'doc' | 'image' | 'code' | 'text' | 'unknown';

const extensions: Partial<Record<PreviewKind, string>> = {
  markdown: 'md mdx markdown',
  pdf: 'pdf',
  docx: 'docx',
  doc: 'doc',
  image: 'avif bmp gif ico jpeg jpg png svg webp',
  code: 'astro bash c cc cjs conf cpp cs css env fish go gql graphql h hpp htm html ini java js json jsx kt less lock lua mjs php pl plist ps1 py rb rs sass scss sh sql styl svelte swift toml ts tsx vue xml yaml yml zsh',
  text: 'csv log rtf text tsv txt',
};

const mimeTypes: Partial<Record<PreviewKind, string>> = {
  markdown: 'text/markdown',
  pdf: 'application/pdf',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  doc: 'application/msword',
  image:
    'image/avif image/bmp image/gif image/jpeg image/png image/svg+xml image/webp image/x-icon image/vnd.microsoft.icon',
  code: 'application/graphql application/javascript application/json application/ld+json application/sql application/toml application/typescript application/xml application/x-httpd-php application/x-javascript application/x-sh application/yaml text/css text/html text/javascript text/jsx text/typescript text/tsx text/xml text/yaml',
};

const kindsByName = (table: Partial<Record<PreviewKind, string>>) =>
  new Map(
    Object.entries(table).flatMap(([kind, names]) =>
      names.split(' ').map((name) => [name, kind as PreviewKind]),
    ),
  );
const byExtension = kindsByName(extensions);
const byMimeType = kindsByName(mimeTypes);

/** Returns the extension without its dot. A name such as ".env" has none. */
export function fileExtension(path: string): string {
  const name = path.trim().split(/[\\/]/).at(-1) ?? '';
  // The comparison with 0 excludes a missing dot (-1) and a leading one (0). "notes." passes it,
  // but also results in an empty text.
  return name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '';
}

/** Returns the type without its parameters, such as the character set. */
export const mimeBaseType = (mimeType: string | null | undefined): string =>
  (mimeType ?? '').split(';')[0]?.trim().toLowerCase() ?? '';

export const isImageMimeType = (mimeType: string | null | undefined): boolean =>
  byMimeType.get(mimeBaseType(mimeType)) === 'image';

interface PreviewedFile {
  filename: string;
  mimeType?: string | null;
  /** Whether `mimeType` was determined from the file's content, and not from its name. */
  mimeTypeIsVerified?: boolean;
}

/** Returns how a file can be previewed. */
export function previewKindFor(file: PreviewedFile): PreviewKind {
  const mimeType = mimeBaseType(file.mimeType);
  // Text types that aren't in the table can still be shown as plain text: "text/csv" becomes
  // 'text'.
  const kindOfType =
    byMimeType.get(mimeType) ?? (mimeType.startsWith('text/') ? 'text' : undefined);
  // A verified type is final, even if there is no preview for it. The generic
  // "application/octet-stream" says nothing about the content, so the name decides then.
  if (file.mimeTypeIsVerified && mimeType && mimeType !== 'application/octet-stream') {
    return kindOfType ?? 'unknown';
  }
  // The extension comes first here: "logo.SVG" with the type "text/plain" is an image, whereas
  // "README" has no extension and depends on its type.
  return byExtension.get(fileExtension(file.filename)) ?? kindOfType ?? 'unknown';
}
