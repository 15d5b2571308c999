import { type ReactNode, useCallback, useEffect, useRef } from 'react';
import { openLinkedFolder } from '../../services/links/open-linked-folder';
import { usePlatform } from '../../services/platform/platform-provider';
import { showAlert } from '../../services/show-alert';
import { scrollToHeading } from '../../transcript/markdown/heading-id';
import { MarkdownContent } from '../../transcript/markdown/markdown-content';
import { useFileTabs } from '../files/file-tabs-context';
import { MarkdownProjectImage } from './document-picture';

interface DocumentContentProps {
  text: string;
  /** The document's path, relative to the project folder. Links in the document are relative to the document itself. */
  path: string;
  /** The heading to scroll to. */
  hash?: string;
}

/** A Markdown document. Its links to other files open them in the side panel. */
export function DocumentContent({ text, path, hash }: DocumentContentProps): ReactNode {
  const { owner, place } = useFileTabs();
  const platform = usePlatform();
  const page = useRef<HTMLDivElement>(null);
  const isLoaded = text !== '';
  useEffect(() => {
    if (!hash || !isLoaded) return;
    const frame = requestAnimationFrame(() => void scrollToHeading(page.current, hash));
    return () => cancelAnimationFrame(frame);
  }, [hash, isLoaded]);
  const openFile = useCallback(
    async (linkedPath: string, line?: string) => {
      const isFolder = place
        ? await openLinkedFolder(platform, place, linkedPath, showAlert)
        : false;
      if (!isFolder) owner.openFile(linkedPath, line);
    },
    [platform, place, owner],
  );
  return (
    <div ref={page} className="file-document">
      <MarkdownContent
        variant="document"
        content={text}
        enableHeadingIds
        documentBasePath={path}
        projectPath={place?.projectPath ?? undefined}
        Picture={MarkdownProjectImage}
        onOpenDocument={owner.openDocument}
        onOpenFile={openFile}
      />
    </div>
  );
}
