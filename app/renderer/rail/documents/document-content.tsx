import { type ReactNode, useCallback, useEffect, useRef } from 'react';
import { openIfFolder } from '../../services/links/open-if-folder';
import { usePlatform } from '../../services/platform/platform-provider';
import { showAlert } from '../../services/show-alert';
import { scrollToHeading } from '../../transcript/markdown/heading-id';
import { MarkdownContent } from '../../transcript/markdown/markdown-content';
import { useFileTabs } from '../files/file-tabs-context';
import { DocumentPicture } from './document-picture';

interface DocumentContentProps {
  text: string;
  /** From the project's folder on; links start from its folder. */
  path: string;
  /** The heading to begin with. */
  hash?: string;
}

/** A markdown document, whose links lead to further files in the panel. */
export function DocumentContent({ text, path, hash }: DocumentContentProps): ReactNode {
  const { owner, place } = useFileTabs();
  const platform = usePlatform();
  const page = useRef<HTMLDivElement>(null);
  const isThere = text !== '';
  useEffect(() => {
    if (!hash || !isThere) return;
    const frame = requestAnimationFrame(() => void scrollToHeading(page.current, hash));
    return () => cancelAnimationFrame(frame);
  }, [hash, isThere]);
  const openFile = useCallback(
    async (linked: string, line?: string) => {
      if (place && (await openIfFolder(platform, place, linked, showAlert))) return;
      owner.openFile(linked, line);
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
        Picture={DocumentPicture}
        onOpenDocument={owner.openDocument}
        onOpenFile={openFile}
      />
    </div>
  );
}
