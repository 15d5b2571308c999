/*
 * Shows a Markdown document in three steps: its bytes are read, decoded to text, and checked
 * against the preview limits. The outcome decides what appears: a read failure or a refusal gives
 * an error, missing text gives the loading notice, and otherwise the document is rendered. An
 * error from saving or opening appears above these without replacing them.
 */
import { type Ref, useMemo } from 'react';
import { DotMatrixSpinner } from '../../kit';
import { decodeText } from '../../services/decode-text';
import type { CodeFilePanelHandle } from '../../transcript/files/code-file-panel';
import { DocumentPanelError } from '../../transcript/files/document-panel-error';
import { DocumentContent } from './document-content';
import type { OpenedFile } from './opened-file';
import { markdownPreviewLimit } from './preview-limits';
import { useFileActions } from './use-file-actions';
import { useFileBytes } from './use-file-bytes';

interface MarkdownDocumentViewerProps {
  file: OpenedFile;
  /** The path of the document, relative to the project folder. */
  path: string;
  hash?: string;
  refreshToken: number;
  ref?: Ref<CodeFilePanelHandle>;
}

/** A Markdown document of the project. It is updated when the file changes. */
export function MarkdownDocumentViewer({
  file,
  path,
  hash,
  refreshToken,
  ref,
}: MarkdownDocumentViewerProps) {
  const { bytes, failure } = useFileBytes(file, refreshToken);
  const { actionError } = useFileActions(file, bytes, ref);
  const text = useMemo(() => bytes && decodeText(bytes), [bytes]);
  // If a file decodes to '', the check is skipped and this is '' too. That counts as no error, and
  // the JSX compares `text` with null, so an empty document is rendered instead of loading
  // forever.
  const refusal = useMemo(() => text && markdownPreviewLimit(text), [text]);
  const error = failure ? `Could not read ${path}: ${failure.message}` : refusal;
  return (
    <>
      {actionError && <DocumentPanelError>{actionError}</DocumentPanelError>}
      {error && <DocumentPanelError>{error}</DocumentPanelError>}
      {text === null && !error && (
        <p className="file-preview__loading" role="status">
          <DotMatrixSpinner size={16} />
          Loading document…
        </p>
      )}
      {text !== null && !error && <DocumentContent text={text} path={path} hash={hash} />}
    </>
  );
}
