import { type ReactNode, useEffect, useRef } from 'react';
import { MarkdownContent } from '../../transcript/markdown/markdown-content';
import { useFileTabs } from '../files/file-tabs-context';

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
  const page = useRef<HTMLDivElement>(null);
  const isThere = text !== '';
  useEffect(() => {
    if (!hash || !isThere) return;
    const frame = requestAnimationFrame(() =>
      page.current
        ?.querySelector(`#${CSS.escape(hash)}`)
        ?.scrollIntoView({ behavior: 'smooth', block: 'start' }),
    );
    return () => cancelAnimationFrame(frame);
  }, [hash, isThere]);
  return (
    <div ref={page} className="file-document">
      <MarkdownContent
        variant="document"
        content={text}
        enableHeadingIds
        allowHashLinks
        documentBasePath={path}
        projectPath={place?.projectPath ?? undefined}
        onOpenDocument={owner.openDocument}
        onOpenFile={owner.openFile}
      />
    </div>
  );
}
