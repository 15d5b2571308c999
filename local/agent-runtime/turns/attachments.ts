import type { UserContent } from 'ai';
import type { CloudRequests } from '../cloud/cloud-requests';

type Part = Exclude<UserContent, string>[number];

const LARGEST_TOGETHER = 30 * 1024 * 1024;
const TEXT_TYPES = /^(text\/|application\/(json|xml|yaml|x-yaml|javascript|typescript|sql|x-sh))/;

export class AttachmentsTooLarge extends Error {
  override name = 'AttachmentsTooLarge';
}

/** The files that came with a prompt, in the form in which a model reads them. */
export async function readAttachments(
  requests: CloudRequests,
  conversationId: string,
  ids: string[],
  signal: AbortSignal,
): Promise<Part[]> {
  if (ids.length === 0) return [];
  const base = `/chat/conversations/${encodeURIComponent(conversationId)}/attachments`;
  const records: unknown = await requests.json({ path: base, signal });
  const known = Array.isArray(records) ? (records as Record<string, unknown>[]) : [];
  const parts: Part[] = [];
  let total = 0;
  for (const id of ids) {
    const record = known.find(({ attachment_id }) => attachment_id === id);
    const filename = String(record?.filename ?? id);
    if (!record) {
      parts.push({ type: 'text', text: `The attached file ${filename} is not available.` });
      continue;
    }
    const path = `${base}/by-id/${encodeURIComponent(id)}/content`;
    const bytes = new Uint8Array(await (await requests.send({ path, signal })).arrayBuffer());
    total += bytes.length;
    if (total > LARGEST_TOGETHER) throw new AttachmentsTooLarge();
    const mediaType = String(record.mime_type ?? 'application/octet-stream');
    // As a text, since it is kept with the conversation.
    const data = () => Buffer.from(bytes).toString('base64');
    if (mediaType.startsWith('image/')) parts.push({ type: 'image', image: data(), mediaType });
    else if (mediaType === 'application/pdf') {
      parts.push({ type: 'file', data: data(), mediaType, filename });
    } else if (TEXT_TYPES.test(mediaType) || !bytes.subarray(0, 8_000).includes(0)) {
      const text = new TextDecoder().decode(bytes);
      parts.push({ type: 'text', text: `Attached file ${filename}:\n${text}` });
    } else {
      parts.push({ type: 'text', text: `The attached file ${filename} cannot be read as text.` });
    }
  }
  return parts;
}
