/*
 * Renders the chip in a test DOM and checks image loading, the retry after a failed download, the
 * fallback to `onOpen` and the failed state. The hooks replace the two object URL functions, so
 * that `addresses` holds the URLs that were created but not yet revoked. Tests read this list to
 * see whether an image is alive or was released.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { FilePreviewError } from '../services/cloud/errors/file-preview-error';
import { ComposerAttachmentChip } from './composer-attachment-chip';

const photo: AttachmentRecord = {
  attachment_id: 'att_1',
  filename: 'photo.png',
  size: 3,
  mime_type: 'image/png',
  status: 'ready',
};

let addresses: string[];
beforeEach(() => {
  addresses = [];
  URL.createObjectURL = () => {
    const address = `blob:${addresses.length}`;
    addresses.push(address);
    return address;
  };
  URL.revokeObjectURL = (address) => void addresses.splice(addresses.indexOf(address), 1);
});

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('shows an image once it is loaded, and frees its memory when the attachment is removed', async () => {
  const onOpen = vi.fn();
  const loadContent = vi.fn(async () => new Uint8Array([1, 2, 3]));
  const chip = (attachment: AttachmentRecord) => (
    <ComposerAttachmentChip filename="photo.png" {...{ attachment, loadContent, onOpen }} />
  );
  const { rerender, unmount } = render(chip(photo));
  expect(screen.getByRole('status', { name: 'Loading photo.png' })).toBeTruthy();
  fireEvent.click(await screen.findByRole('button', { name: 'Preview photo.png' }));
  expect(await screen.findByRole('dialog', { name: 'photo.png' })).toBeTruthy();
  // A new object with equal fields must not start a second download.
  rerender(chip({ ...photo }));
  expect(loadContent).toHaveBeenCalledTimes(1);
  // The click opened the preview dialog, which takes precedence over `onOpen`.
  expect(onOpen).not.toHaveBeenCalled();
  unmount();
  expect(addresses).toEqual([]);
});

it('shows an image after a failed download was repeated', async () => {
  vi.useFakeTimers();
  // Only the first call rejects; later calls return the bytes.
  const loadContent = vi
    .fn(async () => new Uint8Array([1, 2, 3]))
    .mockRejectedValueOnce(new FilePreviewError('Away', { retryable: true }));
  render(<ComposerAttachmentChip filename="photo.png" {...{ attachment: photo, loadContent }} />);
  // Runs the retry in fake time, inside `act` so that the resulting state updates are rendered.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(addresses).toHaveLength(1);
});

it("calls `onOpen` for an image that can't be previewed", async () => {
  const onOpen = vi.fn();
  const loadContent = () => Promise.reject(new Error('Gone'));
  const props = { attachment: photo, loadContent, onOpen };
  render(<ComposerAttachmentChip filename="photo.png" {...props} />);
  // The button doesn't exist while the image is loading, so this waits until the download has
  // failed.
  fireEvent.click(await screen.findByRole('button', { name: 'Preview photo.png' }));
  expect(onOpen).toHaveBeenCalledWith(photo);
});

it('shows that an upload has failed, and lets keyboard users focus the explanation', async () => {
  const props = { status: 'error', failureReason: 'The disk is full.' } as const;
  const { container } = render(<ComposerAttachmentChip filename="save.log" {...props} />);
  expect(screen.getByRole('status').textContent).toBe('Failed');
  // This chip has no button, so the chip itself has to be the tab stop.
  expect(container.querySelector<HTMLElement>('.u-prompt__chip--error')?.tabIndex).toBe(0);
});
