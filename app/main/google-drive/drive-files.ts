import { randomBytes } from 'node:crypto';
import type { GoogleDriveFile } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/google_drive';
import { nonEmptyText } from '../../../base/common/non-empty-text';
import type { DriveRequest, LimitedBytes } from './drive-requests';

/** What is asked of Drive about a file. */
export const FILE_FIELDS =
  'id,name,mimeType,webViewLink,iconLink,size,trashed,parents,modifiedTime,createdTime';

const NATIVE_TYPE = 'application/vnd.google-apps.';
const EXPORT_TYPES: Record<string, string> = {
  [`${NATIVE_TYPE}spreadsheet`]: 'text/csv',
  [`${NATIVE_TYPE}drawing`]: 'image/png',
};

const text = (value: unknown): string => nonEmptyText(value) ?? '';

/** Drive's record of a file as agents read it; what Drive leaves out is empty. */
export const fileView = (file: Record<string, unknown> = {}): GoogleDriveFile => ({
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

/** For Google's own documents, which have no bytes to download: the type that they turn into. */
export const exportTypeOf = (mimeType: string, wanted: string): string =>
  mimeType.startsWith(NATIVE_TYPE) ? wanted || EXPORT_TYPES[mimeType] || 'text/plain' : '';

/** Office files have "xml" in the middle of their type, and are anything but text. */
export function isTextType(type: string): boolean {
  const [name = ''] = type.toLowerCase().split(';');
  return /^text\/|\/.*(json|xml|csv)$/.test(name.trim());
}

export function readContent({ bytes }: LimitedBytes, type: string) {
  return isTextType(type)
    ? { content: bytes.toString('utf8'), contentEncoding: 'utf-8' }
    : { content: bytes.toString('base64'), contentEncoding: 'base64' };
}

/** A text within a term of Drive's query language. */
export const quoted = (value: string): string =>
  `'${value.replaceAll('\\', '\\\\').replaceAll("'", "\\'")}'`;

interface FileContent {
  content: string;
  contentEncoding: string;
  mimeType: string;
}

/** A file's record and its bytes in one request. */
export function uploadMultipart(
  metadata: object,
  { content, contentEncoding, mimeType }: FileContent,
): Required<Pick<DriveRequest, 'root' | 'body'>> {
  const type = mimeType || 'application/octet-stream';
  // It stands in a line of its own, where a line break could begin another one.
  if (!/^[\x20-\x7e]+$/.test(type)) throw new Error('The MIME type is not valid.');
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
