/*
 * Tests uploads, downloads and Word previews against a stubbed cloud service. Each test supplies
 * the responses and then checks the result together with the recorded requests in `sent`. Time is
 * faked so that the pauses between download attempts can be skipped, and `console.info` is
 * replaced so that the upload's timing log can be inspected.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../service-fixture';
import { getAttachmentContent } from './attachment-content';
import { uploadAttachment } from './upload-attachment';
import { previewWordDocument } from './word-preview';

const log = vi.fn();

beforeEach(() => {
  // The fake clock also moves on with real time, so code that waits for a timer doesn't hang in
  // tests that never advance it.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  vi.spyOn(console, 'info').mockImplementation(log);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  log.mockClear();
});

describe('uploadAttachment', () => {
  // The file has no type, so the upload must fall back to `application/octet-stream`. The expected
  // hash below is the SHA-256 of `abc`.
  const file = new File(['abc'], 'notes');

  it('leaves out headers that the storage would reject', async () => {
    const { sent } = stubCloudService(({ path, headers }) => {
      // Echoes the ID from the request header, because the upload stops if the ticket names a
      // different attachment.
      if (path.endsWith('/uploads')) {
        return {
          attachment_id: headers.get('X-Vostrel-Attachment-Id'),
          upload_url: 'https://store.example/slot',
          method: 'PUT',
          headers: { 'Content-Type': 'text/plain', 'X-Goog-Meta-Conversation-Id': 'c' },
        };
      }
      return { status: 'ready' };
    });
    expect(await uploadAttachment('c', file)).toEqual({ status: 'ready' });
    // The requests arrive in order: the ticket, then the file's bytes, then the completion, which
    // isn't examined here.
    const [ticket, bytes] = sent;
    expect(ticket?.body).toMatchObject({
      mime_type: 'application/octet-stream',
      content_hash: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
    });
    expect([...(bytes?.headers.keys() ?? [])]).toEqual(['content-type']);
  });

  it('doesn’t send the file if the service’s response is about another attachment', async () => {
    const { sent } = stubCloudService(() => ({ attachment_id: 'att_other' }));
    await expect(uploadAttachment('c', file)).rejects.toThrow(
      'Backend returned a different attachment id',
    );
    // The mismatch is found before the inner `try` block of the upload, so neither the file nor a
    // deletion is sent.
    expect(sent).toHaveLength(1);
    expect(log.mock.calls[0]?.[0]).toMatch(/upload timings.*"status": "failed"/s);
  });
});

describe('getAttachmentContent', () => {
  // Each row holds the status codes in order, the expected number of requests and the expected
  // error, or null for success.
  it.each([
    [[503, 503, 200], 3, null],
    [[503, 503, 503], 3, { code: 'HTTP_503', retryable: true }],
    [[404], 1, { code: 'HTTP_404', retryable: false }],
  ])(
    'repeats the request only after temporary errors (status codes: %j)',
    async (statuses, attempts, failure) => {
      const remaining = [...statuses];
      const { sent } = stubCloudService(() =>
        createServiceResponse(new Uint8Array([1]), remaining.shift()),
      );
      const content = getAttachmentContent('c', 'a');
      // The promise may reject while the timers advance, before `expect` is attached. This handler
      // keeps that from being reported as an unhandled rejection.
      content.catch(() => {});
      // Covers both pauses: 200 ms + 800 ms.
      await vi.advanceTimersByTimeAsync(1000);
      if (failure) await expect(content).rejects.toMatchObject(failure);
      else expect(await content).toEqual(new Uint8Array([1]));
      expect(sent).toHaveLength(attempts);
    },
  );

  it('rejects with the caller’s abort reason if the caller aborts the request', async () => {
    stubCloudService(() => createServiceResponse({}, 503));
    const leaving = new AbortController();
    const content = getAttachmentContent('c', 'a', { signal: leaving.signal });
    content.catch(() => {});
    // After 100 ms the first attempt has failed and the pause of 200 ms is still running, so the
    // abort interrupts the pause rather than a request.
    await vi.advanceTimersByTimeAsync(100);
    leaving.abort(new Error('The view was closed.'));
    await expect(content).rejects.toThrow('The view was closed.');
  });
});

describe('previewWordDocument', () => {
  // 64 hexadecimal digits in uppercase, to show that the result is converted to lowercase.
  const HASH = 'AB'.repeat(32);
  const requestPreview = () => previewWordDocument(new Uint8Array([1]), 'Plän.docx', 'docx');

  it('returns the pages together with the hash of the document', async () => {
    const headers = { 'X-Vostrel-Source-SHA256': ` ${HASH} `, 'X-Vostrel-PDF-Pages': '2' };
    const { sent } = stubCloudService(() =>
      createServiceResponse(new Uint8Array([7]), 200, headers),
    );
    expect(await requestPreview()).toEqual({
      bytes: new Uint8Array([7]),
      pageCount: 2,
      sourceHash: HASH.toLowerCase(),
    });
    expect(sent[0]?.headers.get('X-Vostrel-Filename')).toBe('Pl%C3%A4n.docx');
  });

  // The first response lacks the page count. In the second, the `retryable` value in the body
  // outweighs status 503. The third has no details, so the code and `retryable` are derived from
  // the status.
  it.each([
    [
      createServiceResponse({}, 200, { 'X-Vostrel-Source-SHA256': HASH }),
      'ERR_WORD_PREVIEW_INTEGRITY',
      true,
    ],
    [
      createServiceResponse({ detail: { code: 'too_large', retryable: false } }, 503),
      'too_large',
      false,
    ],
    [createServiceResponse('', 501), 'HTTP_501', true],
  ])(
    'throws a FilePreviewError for an invalid or refused response (case %#)',
    async (answer, code, retryable) => {
      stubCloudService(() => answer);
      await expect(requestPreview()).rejects.toMatchObject({
        name: 'FilePreviewError',
        code,
        retryable,
      });
    },
  );
});
