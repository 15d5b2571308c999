import { randomBytes } from 'node:crypto';
import type { GoogleDriveFile } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/google_drive';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import type { DriveRequest, LimitedBytes } from './drive-requests';

/** The fields that are requested from Google Drive for each file. */
export const FILE_FIELDS =
  'id,name,mimeType,webViewLink,iconLink,size,trashed,parents,modifiedTime,createdTime';

const NATIVE_TYPE = 'application/vnd.google-apps.';
const EXPORT_TYPES: Record<string, string> = {
  [`${NATIVE_TYPE}spreadsheet`]: 'text/csv',
  [`${NATIVE_TYPE}drawing`]: 'image/png',
};

const text = (value: unknown): string => getTextOrNull(value) ?? '';

/** Converts a file resource of the Google Drive API to the format for agents. Missing fields become empty. */
export const toGoogleDriveFile = (file: Record<string, unknown> = {}): GoogleDriveFile => ({
  id: text(file.id),
  name: text(file.name),
  mimeType: text(file.mimeType),
  webViewLink: text(file.webViewLink),
  iconLink: text(file.iconLink),
  size: Number(file.size) || 0,
  trashed: file.trashed === true,
  parents: Array.isArray(file.parents) ? file.parents.map(String) : [],
  modifiedTime: text(file.modifiedTime),
  createdTime: text(file.createdTime),
});

/**
 * Returns the MIME type in which a Google document is downloaded. Other files need no conversion, so the result is an
 * empty string.
 */
export const chooseExportTypeForGoogleDocument = (
  documentMimeType: string,
  preferredExportMimeType: string,
): string =>
  documentMimeType.startsWith(NATIVE_TYPE)
    ? preferredExportMimeType || EXPORT_TYPES[documentMimeType] || 'text/plain'
    : '';

/**
 * Returns whether a file of this MIME type contains text. This isn't the case for Office files, although their types
 * contain "xml".
 */
export function isTextType(mimeType: string): boolean {
  const [name = ''] = mimeType.toLowerCase().split(';');
  return /^text\/|\/.*(json|xml|csv)$/.test(name.trim());
}

export function encodeFileContent({ bytes }: LimitedBytes, mimeType: string) {
  return isTextType(mimeType)
    ? { content: bytes.toString('utf8'), contentEncoding: 'utf-8' }
    : { content: bytes.toString('base64'), contentEncoding: 'base64' };
}

/** Quotes a text for Google Drive's query language. */
export const quoteForDriveQuery = (value: string): string =>
  `'${value.replaceAll('\\', '\\\\').replaceAll("'", "\\'")}'`;

interface FileContent {
  content: string;
  contentEncoding: string;
  mimeType: string;
}

/** Builds a request that uploads a file's metadata and content together. */
export function uploadMultipart(
  metadata: object,
  { content, contentEncoding, mimeType }: FileContent,
): Required<Pick<DriveRequest, 'root' | 'body'>> {
  const type = mimeType || 'application/octet-stream';
  // Rejects content types with line breaks, which could add further headers to the request.
  if (!/^[\x20-\x7e]+$/.test(type))
    throw new Error('The MIME type contains characters that are not allowed.');
  const boundary = `vostrel-${randomBytes(8).toString('hex')}`;
  const head = [
    `--${boundary}`,
    'Content-Type: application/json; charset=UTF-8',
    '',
    JSON.stringify(metadata),
    `--${boundary}`,
    `Content-Type: ${type}`,
    '',
    '',
  ].join('\r\n');
  const bytes = Buffer.concat([
    Buffer.from(head),
    Buffer.from(content, contentEncoding === 'base64' ? 'base64' : 'utf8'),
    Buffer.from(`\r\n--${boundary}--\r\n`),
  ]);
  return { root: 'upload', body: { type: `multipart/related; boundary=${boundary}`, bytes } };
}
