/*
 * Sends a Word document to the conversion service and shows the returned PDF in a frame. Failures
 * aren't shown here but go to the parent through `onFailure`, classified so that it can tell
 * whether a retry makes sense.
 */
import { useEffect, useState } from 'react';
import { DotMatrixSpinner } from '../../kit';
import { previewWordDocument } from '../../services/cloud/attachments/word-preview';
import { verifyAttachmentIntegrity } from '../../services/placement/attachment-integrity';
import { classifyPreviewError, type PreviewFailure } from '../../transcript/files/preview-error';
import { PdfFrame } from './pdf-frame';

interface WordPreviewProps {
  bytes: Uint8Array<ArrayBuffer>;
  name: string;
  format: 'doc' | 'docx';
  onFailure(failure: PreviewFailure): void;
}

/** A Word document, which the cloud service converts to PDF. */
export function WordPreview({ bytes, name, format, onFailure }: WordPreviewProps) {
  // Null until the first conversion succeeds. Later conversions don't reset it, so the earlier
  // pages remain until new ones arrive.
  const [pages, setPages] = useState<Uint8Array<ArrayBuffer> | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must not convert again when `onFailure` changes
  useEffect(() => {
    const conversion = new AbortController();
    const { signal } = conversion;
    const convert = async () => {
      try {
        const preview = await previewWordDocument(bytes, name, format, { signal });
        // Makes sure that the service has converted exactly this file.
        await verifyAttachmentIntegrity(bytes, { contentHash: preview.sourceHash });
        // The effect may have been cleaned up during either wait. Without this check, a slow
        // conversion of earlier bytes could replace the pages of the current ones.
        if (!signal.aborted) setPages(preview.bytes);
      } catch (error) {
        if (!signal.aborted) onFailure(classifyPreviewError(error));
      }
    };
    void convert();
    return () => conversion.abort();
  }, [bytes, name, format]);
  if (!pages) {
    return (
      <p className="file-preview__loading" role="status">
        <DotMatrixSpinner size={16} />
        Loading preview…
      </p>
    );
  }
  return (
    <PdfFrame bytes={pages} title={`Word preview of ${name}`} fragment="#toolbar=0&navpanes=0" />
  );
}
