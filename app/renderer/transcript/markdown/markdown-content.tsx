import { MonitorPlay } from 'lucide-react';
import { memo, useMemo } from 'react';
import Markdown, { defaultUrlTransform, type Options } from 'react-markdown';
import { classNames, Icon } from '../../kit';
import { CLOUD_PREVIEW_LINK } from '../../services/links/cloud-preview-links';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { CloudPreviewLink } from './cloud-preview-link';
import type { FileExistence } from './file-existence';
import { filePathLinksPlugin } from './file-path-links';
import { identifierCodePlugin } from './identifier-code';
import { lineBreaksPlugin } from './line-breaks';
import { markdownElements } from './markdown-elements';
import { type MarkdownOptions, MarkdownOptionsProvider } from './markdown-options';
import { normalizeMarkdown, unwrapMarkdownFence } from './normalize-markdown';
import { parsedPlugin, parseMarkdown } from './parse-markdown';
import { pictureLinksPlugin } from './picture-links';
import { smartLinkLabelsPlugin } from './smart-link-labels';
import { useExistingFilePaths } from './use-existing-file-paths';
import './markdown-content.css';

const CHIP_ICON_SIZE = 14;

interface MarkdownContentProps extends Partial<MarkdownOptions> {
  content: string;
  size?: 'sm' | 'xs';
  /** The text goes on from an earlier piece, so that a fence at its start is no wrapping. */
  isContinued?: boolean;
  /** Asked in place of the project's folder on this computer. */
  fileExists?: FileExistence;
}

/** Addresses that could run something are dropped; these only name somebody. */
const urlTransform = (url: string) => (/^(?:tel|ftp):/i.test(url) ? url : defaultUrlTransform(url));

const rehypeOptions: Options['remarkRehypeOptions'] = {
  footnoteLabelProperties: { className: ['visually-hidden'] },
};

function CloudPreviewChip({ content }: { content: string }) {
  const { current } = useCloudPreviewLinks();
  const isMentioned = /\bcloud\s+preview\b/i.test(content) && !content.includes(CLOUD_PREVIEW_LINK);
  if (!current || !isMentioned) return null;
  return (
    <p>
      <CloudPreviewLink className="markdown-link--chip" link={CLOUD_PREVIEW_LINK} url={current.url}>
        <Icon icon={MonitorPlay} size={CHIP_ICON_SIZE} />
        Open cloud preview
      </CloudPreviewLink>
    </p>
  );
}

/** Text as agents and people write it, with its code, diagrams, tables and links. */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  size = 'sm',
  isContinued = false,
  fileExists,
  variant = 'chat',
  enableHeadingIds = false,
  allowHashLinks = false,
  renderMermaid = true,
  highlightCode = true,
  onOpenDocument,
  onOpenFile,
  documentBasePath,
  projectPath,
}: MarkdownContentProps) {
  const options = {
    variant,
    enableHeadingIds,
    allowHashLinks,
    renderMermaid,
    highlightCode,
    onOpenDocument,
    onOpenFile,
    documentBasePath,
    projectPath,
  };
  const tree = useMemo(
    () => parseMarkdown(normalizeMarkdown(isContinued ? content : unwrapMarkdownFence(content))),
    [content, isContinued],
  );
  const existingPaths = useExistingFilePaths(tree, options, fileExists);

  const drawn = useMemo(() => {
    const chatPlugins = [
      lineBreaksPlugin,
      filePathLinksPlugin(projectPath, existingPaths),
      identifierCodePlugin,
      smartLinkLabelsPlugin,
    ];
    return (
      <Markdown
        remarkPlugins={[
          parsedPlugin(tree),
          pictureLinksPlugin,
          ...(variant === 'chat' ? chatPlugins : []),
        ]}
        remarkRehypeOptions={rehypeOptions}
        components={markdownElements}
        urlTransform={urlTransform}
      />
    );
  }, [tree, variant, projectPath, existingPaths]);

  return (
    <MarkdownOptionsProvider value={options}>
      <div
        className={classNames(
          'markdown-content',
          variant === 'document' && 'markdown-content--document',
          variant === 'chat' && size === 'xs' && 'markdown-content--compact',
        )}
      >
        {drawn}
        {variant === 'chat' && <CloudPreviewChip content={content} />}
      </div>
    </MarkdownOptionsProvider>
  );
});
