import type { UserContent } from 'ai';
import type { CloudRequests } from '../cloud/cloud-requests';
import { convertPictureForModel } from '../models/model-picture';
import { MAX_ANSWER_LENGTH } from '../tools/agent-tool';
import type { AttachedTexts } from '../tools/attached-texts';
import { countLines } from '../tools/read-line-range';
import { decodeTextFile, toUnixLineEndings } from '../tools/text-encoding';

type Part = Exclude<UserContent, string>[number];

/** The maximum length of all attached files in Base64. It leaves room for the rest of the request. */
const LARGEST_TOGETHER = 28 * 1024 * 1024;
const SHOWN_OF_LONG_TEXT = 2_000;

export class AttachmentsTooLarge extends Error {
  override name = 'AttachmentsTooLarge';
}

interface Attachment {
  id: string;
  filename: string;
  mediaType: string;
  bytes: Buffer;
}

export interface AttachmentServices {
  requests: CloudRequests;
  attachedTexts: AttachedTexts;
}

/**
 * Returns the content of an attached text file for the model. If the file is too long, saves it, and returns its
 * beginning with instructions for reading the rest.
 */
async function describeTextFile(
  { id, filename, bytes }: Attachment,
  conversationId: string,
  texts: AttachedTexts,
): Promise<string> {
  const stored = decodeTextFile(bytes);
  if (!stored) return `The attached file ${filename} cannot be read as text.`;
  const text = toUnixLineEndings(stored.text);
  if (text.length <= MAX_ANSWER_LENGTH) return `Attached file ${filename}:\n${text}`;
  const name = `${id.slice(-6)}-${filename}`;
  const path = await texts.save(conversationId, name, text);
  return [
    `The attached file ${filename} is too long to show here: it has ${text.length} characters in ${countLines(text)} lines.`,
    `To read parts of the file, call read_attachment with the name “${name}”. To search the file, run a command on ${path}.`,
    `It begins:\n${text.slice(0, SHOWN_OF_LONG_TEXT)}`,
  ].join('\n');
}

/** Converts an attached file to a document, a picture or a text for the model. */
async function createMessagePart(
  file: Attachment,
  conversationId: string,
  texts: AttachedTexts,
): Promise<Part> {
  const { filename, mediaType, bytes } = file;
  if (mediaType === 'application/pdf') {
    // Encodes the file as text, because it is stored with the conversation.
    return { type: 'file', data: bytes.toString('base64'), mediaType, filename };
  }
  // An SVG drawing is a text file, and no provider accepts it as a picture.
  if (mediaType.startsWith('image/') && !mediaType.startsWith('image/svg')) {
    const picture = await convertPictureForModel(bytes);
    if (picture) return { type: 'file', ...picture, filename };
    return { type: 'text', text: `The attached picture ${filename} cannot be read.` };
  }
  return { type: 'text', text: await describeTextFile(file, conversationId, texts) };
}

/** Downloads the files that are attached to a prompt, and converts them for a model. */
export async function readAttachments(
  { requests, attachedTexts }: AttachmentServices,
  conversationId: string,
  ids: string[],
  signal: AbortSignal,
): Promise<Part[]> {
  if (ids.length === 0) return [];
  const basePath = `/chat/conversations/${encodeURIComponent(conversationId)}/attachments`;
  const response: unknown = await requests.json({ path: basePath, signal });
  const records = Array.isArray(response) ? (response as Record<string, unknown>[]) : [];

  const readAttachment = async (id: string): Promise<Part> => {
    const record = records.find(({ attachment_id }) => attachment_id === id);
    if (!record) return { type: 'text', text: `The attached file ${id} is not available.` };
    const path = `${basePath}/by-id/${encodeURIComponent(id)}/content`;
    const content = await requests.send({ path, signal });
    const file = {
      id,
      filename: String(record.filename ?? id),
      mediaType: String(record.mime_type ?? 'application/octet-stream'),
      bytes: Buffer.from(await content.arrayBuffer()),
    };
    return await createMessagePart(file, conversationId, attachedTexts);
  };

  const parts: Part[] = [];
  let totalLength = 0;
  for (const id of ids) {
    const part = await readAttachment(id);
    if (part.type === 'file') totalLength += String(part.data).length;
    if (totalLength > LARGEST_TOGETHER) throw new AttachmentsTooLarge();
    parts.push(part);
  }
  return parts;
}
