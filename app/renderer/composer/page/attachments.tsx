/*
 * Shows attachment chips in several states, first as a composer holds them and then as a sent
 * message does. One drawing is built in memory and passed to samples, which returns the chip props
 * by group; the component then renders a titled row for each group. The other data are plain
 * records and callbacks that do nothing.
 */
import { useMemo } from 'react';
import {
  ComposerAttachmentChip,
  type ComposerAttachmentChipProps,
} from '../../attachments/composer-attachment-chip';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';

/**
 * The viewBox and the size share the ratio 3:2, so the drawing is doubled without empty margins.
 */
const DRAWING = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 200" width="600" height="400">
  <rect width="300" height="200" fill="#dfe4fb"/><circle cx="150" cy="100" r="60" fill="#4e61d0"/></svg>`;

const record = (filename: string, mime_type: string, size = 219_000): AttachmentRecord => ({
  attachment_id: `att_${filename}`,
  filename,
  size,
  mime_type,
  status: 'ready',
});

const ignore = () => {};
const editable = { removeKey: '1', onRemove: ignore };

function samples(drawing: File): Record<string, ComposerAttachmentChipProps[]> {
  // Chips are keyed by file name when rendered, so the names within a group must differ.
  return {
    'In the composer': [
      { filename: 'button.svg', file: drawing, ...editable },
      { filename: 'notes.md', ...editable, onEdit: ignore },
      { filename: 'films.zip', status: 'loading', ...editable },
      {
        filename: 'plan.pdf',
        statusLabel: 'Partly processed',
        statusText: 'Page 3 is missing.',
        ...editable,
      },
      { filename: 'save.log', status: 'error', failureReason: 'Upload failed', ...editable },
    ],
    'With a sent message': [
      {
        filename: 'grey-button.png',
        attachment: record('grey-button.png', 'image/png'),
        // Reads the bytes of the same drawing, so this image needs no server. The mime type below
        // comes from the drawing too, because the bytes are SVG whatever the record says.
        loadContent: async () => new Uint8Array(await drawing.arrayBuffer()),
        mimeType: drawing.type,
      },
      { filename: 'save.log', attachment: record('save.log', 'text/plain'), onOpen: ignore },
      {
        filename: 'a-talk-with-a-very-long-name-that-no-chip-can-hold.key',
        attachment: record('talk.key', ''),
        onOpen: ignore,
      },
      { filename: 'Attachment', status: 'loading' },
      {
        filename: 'Attachment unavailable',
        status: 'unavailable',
        statusText: 'Attachment is unavailable or was deleted.',
      },
    ],
  };
}

export function AttachmentChipSamples() {
  // Memoized so that each render passes the same File; a new object would look like another file
  // to code that compares by identity.
  const drawing = useMemo(() => new File([DRAWING], 'button.svg', { type: 'image/svg+xml' }), []);
  return Object.entries(samples(drawing)).map(([name, chips]) => (
    <div key={name}>
      <p>{name}</p>
      <div className="composer-page__row">
        {chips.map((chip) => (
          <ComposerAttachmentChip key={chip.filename} {...chip} />
        ))}
      </div>
    </div>
  ));
}
