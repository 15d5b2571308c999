import type { ComponentProps, ElementType, KeyboardEvent, MouseEvent, ReactNode } from 'react';
import type { ExtraProps } from 'react-markdown';
import { classNames } from '../../kit';
import { usePullRequestLinks } from '../../pull-requests/pull-request-links';
import { isRelativeLink, linkTargetKind } from '../../services/links/link-target';
import { classifySmartLink, linkTextMatchesTarget } from '../../services/links/smart-link';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { usePlatform } from '../../services/platform/platform-provider';
import { showAlert } from '../../services/show-alert';
import { handleLinkClick } from '../handle-link-click';
import { hasSelectionIn } from '../has-selection-in';
import { scrollToHeading } from './heading-id';
import { type MarkdownOptions, useMarkdownOptions } from './markdown-options';
import { resolveProjectLink } from './resolve-project-link';
import { SmartLinkIcon } from './smart-link-icon';
import { NO_ICON, SMART_LABEL } from './smart-link-labels';

const NOWHERE = 'The heading that this link points to doesn’t exist.';

const EXTERNAL = /^(?:https?|mailto|tel|ftp):/i;

/**
 * Opens the project file that a link refers to. Returns false if the link refers to something else, or if there is no
 * handler for such files.
 */
function openProjectFile(link: string, options: MarkdownOptions): boolean {
  const { documentBasePath = '', projectPath, onOpenDocument, onOpenFile } = options;
  const kind = linkTargetKind(link);
  if (!kind) return false;
  const { path, hash } = resolveProjectLink(link, documentBasePath, projectPath);
  // Passes an empty hash if the link has none. With `undefined`, the document viewer would look for a hash in the path.
  if (kind === 'markdown' && onOpenDocument) onOpenDocument(path, hash ?? '');
  else if (kind === 'file' && onOpenFile) onOpenFile(path, hash);
  else return false;
  return true;
}

const onlyText = (children: ReactNode): string | null => {
  const child = Array.isArray(children) && children.length === 1 ? children[0] : children;
  return typeof child === 'string' ? child : null;
};

export function MarkdownLink({
  id,
  href: link = '',
  children,
  node,
}: ComponentProps<'a'> & ExtraProps) {
  const options = useMarkdownOptions();
  const previews = useCloudPreviewLinks();
  const pullRequests = usePullRequestLinks();
  const { openExternal } = usePlatform();
  if (!link) return <span>{children}</span>;

  const pullRequest = pullRequests?.resolve(link);
  // Checks for pull requests first, because Vostrel Git can have a local URL that looks like the URL of a preview.
  const preview = pullRequest ? null : previews.resolve(link);
  const isExternal = !pullRequest && EXTERNAL.test(link);
  const isChat = options.variant === 'chat';
  const smart = isChat ? classifySmartLink(link) : null;
  const isOnVostrelGit = smart && smart.kind !== 'github' && pullRequest;
  const request = isOnVostrelGit ? `PR #${pullRequest.split('/').at(-1)}` : null;
  const linkIcon = isChat && preview ? 'preview' : smart?.kind;
  const icon = request ? 'request' : linkIcon;
  const text = onlyText(children);
  const isBare = icon !== undefined && text !== null && linkTextMatchesTarget(text, link);
  const label = node?.properties[SMART_LABEL];
  // Shows the address as the agent wrote it, or the complete address if the agent left out "https://".
  const address = text && EXTERNAL.test(text) ? text : link;
  const shortLabel = typeof label === 'string' ? label : smart?.label;
  const written = isExternal ? address : shortLabel;
  const shownText = options.isTyped ? children : written || children;
  const name = request ?? preview?.label ?? shownText;
  const url = preview?.url ?? link;
  // Don't add icons to file names in a prompt: they only become links after the first render, so an icon would shift
  // the text.
  const isLinkedLate = options.isTyped && !isExternal && !request && !preview;
  const hasIcon = icon && !isLinkedLate && !node?.properties[NO_ICON];

  function follow(content: Element | null): void {
    if (pullRequest) {
      pullRequests?.open(pullRequest);
      return;
    }
    const isPreviewOpened = previews.open(link);
    if (isPreviewOpened) return;
    if (link.startsWith('#')) {
      const isHeadingFound = scrollToHeading(content, link.slice(1));
      if (!isHeadingFound) showAlert(NOWHERE);
      return;
    }
    const isFileOpened = openProjectFile(link, options);
    if (!isFileOpened) openExternal(link);
  }
  const onClick = (event: MouseEvent) => {
    const anchor = event.currentTarget;
    const content = anchor.closest('.markdown-content:not(.markdown-content *)');
    handleLinkClick(event, () => {
      if (!hasSelectionIn(anchor)) follow(content);
    });
  };
  const onKeyDown = ({ key, currentTarget }: KeyboardEvent<HTMLElement>) => {
    if (key === 'Enter') currentTarget.click();
  };
  // Whether the link refers to a file. It then has no `href`, because the browser would show a meaningless URL in the
  // status bar.
  const isFile = !pullRequest && !preview && isRelativeLink(link);
  // The folders that the label of a file leaves out. They are invisible, but copied with the label, because another file
  // can have the same name.
  const hiddenFolders =
    isFile && isBare && typeof name === 'string'
      ? text.slice(0, Math.max(0, text.lastIndexOf(name)))
      : '';
  const Anchor: ElementType = 'a';
  return (
    <Anchor
      id={id}
      {...(isFile ? { role: 'link', tabIndex: 0, onKeyDown } : { href: url })}
      title={url}
      className={classNames(
        'markdown-link',
        isExternal ? 'markdown-link--external' : 'markdown-link--internal',
      )}
      onClick={onClick}
      onAuxClick={onClick}
    >
      {hasIcon ? (
        <SmartLinkIcon key={url} url={url} kind={icon} />
      ) : (
        isFile && <span className="markdown-link__start" />
      )}
      {hiddenFolders && (
        <span className="markdown-link__hidden-folders" aria-hidden="true">
          {hiddenFolders}
        </span>
      )}
      {isBare ? name : children}
    </Anchor>
  );
}
