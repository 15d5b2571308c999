/*
 * Takes an opened file from reading to display. Files of unknown type only have their size looked
 * up; all others are read in full, and their bytes go to the viewer for the tab's preview kind.
 * Failures come in two stages: a failed read replaces the whole preview, while a viewer that can't
 * show the bytes reports back through `onFailure`, and `ReadFile` then swaps it for a panel that
 * names the reason. Both stages offer a retry only if the failure is marked as retryable.
 */
import { type Ref, useEffect, useMemo, useState } from 'react';
import { Button, DotMatrixSpinner } from '../../kit';
import { decodeText } from '../../services/decode-text';
import type { CodeFilePanelHandle } from '../../transcript/files/code-file-panel';
import { DocumentPanelError } from '../../transcript/files/document-panel-error';
import { languageFromPath } from '../../transcript/files/language-from-path';
import { classifyPreviewError, type PreviewFailure } from '../../transcript/files/preview-error';
import { VirtualCodeLines } from '../../transcript/files/virtual-code-lines';
import type { PreviewTab } from '../files/file-tab';
import { DocumentContent } from './document-content';
import { imageMimeType } from './image-mime-type';
import { ImagePreview } from './image-preview';
import type { OpenedFile } from './opened-file';
import { PdfFrame } from './pdf-frame';
import { findTextPreviewProblem, markdownPreviewLimit } from './preview-limits';
import { UnrenderedFile } from './unrendered-file';
import { useFileActions } from './use-file-actions';
import { useFileBytes } from './use-file-bytes';
import { useObjectUrl } from './use-object-url';
import { WordPreview } from './word-preview';

interface FilePreviewProps {
  tab: PreviewTab;
  file: OpenedFile;
  ref?: Ref<CodeFilePanelHandle>;
}

interface RenderedFileProps {
  tab: PreviewTab;
  name: string;
  bytes: Uint8Array<ArrayBuffer>;
  /**
   * Called when the bytes were read but can't be shown. The parent then unmounts the viewer.
   */
  onFailure(failure: PreviewFailure): void;
  onSave(): void;
}

const NOT_DECODED = { message: 'The image bytes could not be decoded.', retryable: true };

function ImageFile({ tab: { source, path }, name, bytes, onFailure }: RenderedFileProps) {
  // Decides which type wins. For an attachment or a verified type, `imageMimeType` uses the
  // recorded type alone; otherwise it prefers the file's extension.
  const isTrusted = source.type === 'attachment' || source.mimeTypeIsVerified;
  const url = useObjectUrl(bytes, imageMimeType(path, source.mimeType, isTrusted));
  return url && <ImagePreview url={url} name={name} onError={() => onFailure(NOT_DECODED)} />;
}

/** Shows a Markdown document, source code or other text, unless it is binary or too large. */
function TextFile({ tab, name, bytes, onFailure }: RenderedFileProps) {
  const { previewKind: kind, path } = tab;
  const { text, refusal } = useMemo(() => {
    // Checks the raw bytes first, so a refused file is never decoded. Markdown has a further limit
    // that can only be checked on the decoded text.
    const problem = findTextPreviewProblem(kind, bytes);
    if (problem !== null) return { text: '', refusal: problem };
    const decodedText = decodeText(bytes);
    const markdownProblem = kind === 'markdown' ? markdownPreviewLimit(decodedText) : null;
    return { text: decodedText, refusal: markdownProblem };
  }, [kind, bytes]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must report each refusal only once
  useEffect(() => {
    // Runs in an effect because it sets the parent's state, which must not happen while this
    // component renders. Reading the same bytes again would give the same refusal, so it isn't
    // retryable.
    if (refusal !== null) onFailure({ message: refusal, retryable: false });
  }, [refusal]);
  // Covers the render between finding the refusal and the parent's switch to the panel with the
  // reason.
  if (refusal !== null) return null;
  if (kind === 'markdown') return <DocumentContent text={text} path={path} />;
  if (kind === 'code') {
    return (
      <div className="file-preview__code">
        <VirtualCodeLines content={text} language={languageFromPath(name)} target={tab.target} />
      </div>
    );
  }
  return <pre className="file-preview__text">{text}</pre>;
}

/** Shows the content of a file in the viewer for its type. */
function RenderedFile(props: RenderedFileProps) {
  const { tab, name, bytes, onFailure, onSave } = props;
  const { previewKind: kind } = tab;
  // Comes before the choice of viewer, so an empty image or PDF gets this message instead of a
  // decoding error.
  if (bytes.byteLength === 0) return <p className="file-preview__empty">This file is empty.</p>;
  if (kind === 'image') return <ImageFile {...props} />;
  if (kind === 'pdf') {
    // Encoding keeps characters such as `#` in a name from breaking the fragment: `a b#1.pdf`
    // becomes `a%20b%231.pdf`.
    const fragment = `#name=${encodeURIComponent(name)}`;
    return <PdfFrame title={`PDF preview of ${name}`} {...{ bytes, fragment, onSave }} />;
  }
  if (kind === 'doc' || kind === 'docx') {
    return <WordPreview bytes={bytes} name={name} format={kind} onFailure={onFailure} />;
  }
  // Handles Markdown and code as well as any remaining kind, which is shown as plain text.
  return <TextFile {...props} />;
}

interface UnreadFileProps {
  name: string;
  failure: PreviewFailure;
  onRetry(): void;
}

/** Shown if a file couldn't be read. */
function UnreadFile({ name, failure, onRetry }: UnreadFileProps) {
  return (
    <DocumentPanelError>
      {failure.retryable
        ? `${name} is not ready to preview yet because the file read temporarily failed. It may still be downloading from cloud storage.`
        : `Could not preview ${name}: ${failure.message}`}
      {failure.retryable && (
        <Button
          variant="outline"
          size="sm"
          aria-label={`Retry preview of ${name}`}
          onClick={onRetry}
        >
          Retry preview
        </Button>
      )}
    </DocumentPanelError>
  );
}

/** Shows the size of a file whose type is unknown, without reading its content. */
function UnknownFile({ file, ref }: Omit<FilePreviewProps, 'tab'>) {
  const [size, setSize] = useState<number | null>(null);
  const [failure, setFailure] = useState<PreviewFailure | null>(null);
  // Passes null because no bytes are read for an unknown type.
  const { actionError, openElsewhere } = useFileActions(file, null, ref);
  // The effect depends on this flag, so clearing the failure with Retry is enough to request the
  // size again.
  const isFailed = failure !== null;
  useEffect(() => {
    if (isFailed) return;
    // Drops an answer that arrives after the file has changed or the component has unmounted, so
    // it can't overwrite newer state.
    let isCurrent = true;
    file.size().then(
      (bytes) => isCurrent && setSize(bytes),
      (error) => isCurrent && setFailure(classifyPreviewError(error)),
    );
    return () => {
      isCurrent = false;
    };
  }, [file, isFailed]);
  return (
    <>
      {actionError && <DocumentPanelError>{actionError}</DocumentPanelError>}
      {failure ? (
        <UnreadFile name={file.name} failure={failure} onRetry={() => setFailure(null)} />
      ) : (
        <UnrenderedFile name={file.name} size={size} onOpenElsewhere={openElsewhere} />
      )}
    </>
  );
}

/** Reads a file and shows its content, or why that isn't possible. */
function ReadFile({ tab, file, ref }: FilePreviewProps) {
  const { name } = file;
  const { bytes, failure, retry } = useFileBytes(file, tab.refreshToken);
  const { actionError, download, openElsewhere } = useFileActions(file, bytes, ref);
  // Stores a viewer's failure together with the bytes that caused it.
  const [lastRendering, setLastRendering] = useState<{
    bytes: Uint8Array;
    failure: PreviewFailure;
  }>();
  // A failure counts only for the very bytes object it was reported for. Once a new read delivers
  // another object, the viewer gets a fresh chance without any reset.
  const renderFailure = lastRendering?.bytes === bytes ? lastRendering?.failure : undefined;
  // Clears the stored failure as well, since it would still apply if the bytes object stayed the
  // same.
  const retryNow = () => {
    setLastRendering(undefined);
    retry();
  };

  // A failed read is checked before missing bytes; otherwise a file that never loaded would show
  // the spinner forever.
  if (failure) return <UnreadFile {...{ name, failure }} onRetry={retryNow} />;
  if (!bytes) {
    return (
      <p className="file-preview__loading" role="status">
        <DotMatrixSpinner size={16} />
        Loading preview…
      </p>
    );
  }
  return (
    <>
      {actionError && <DocumentPanelError>{actionError}</DocumentPanelError>}
      {renderFailure ? (
        <UnrenderedFile
          name={name}
          reason={renderFailure.message}
          size={bytes.byteLength}
          onRetry={renderFailure.retryable ? retryNow : null}
          onOpenElsewhere={openElsewhere}
        />
      ) : (
        <RenderedFile
          tab={tab}
          name={name}
          bytes={bytes}
          onFailure={(reason) => setLastRendering({ bytes, failure: reason })}
          onSave={() => void download()}
        />
      )}
    </>
  );
}

/** A preview of a file. If the type of the file is unknown, only its name and size are shown. */
export function FilePreview({ tab, ...props }: FilePreviewProps) {
  // `tab` is split off because `UnknownFile` doesn't take it. Either branch receives the ref and
  // hands it to `useFileActions`.
  const isUnknown = tab.previewKind === 'unknown';
  return isUnknown ? <UnknownFile {...props} /> : <ReadFile tab={tab} {...props} />;
}
