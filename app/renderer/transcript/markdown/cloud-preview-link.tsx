/*
 * Renders an external markdown link whose clicks go through the cloud preview service, while
 * `href` and `title` carry the URL.
 */
import type { MouseEvent, ReactNode } from 'react';
import { classNames } from '../../kit';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { handleLinkClick } from '../handle-link-click';

interface CloudPreviewLinkProps {
  /** The link as written in the text. */
  link: string;
  /** The URL that the link opens. */
  url: string;
  className?: string;
  children: ReactNode;
}

export function CloudPreviewLink({ link, url, className, children }: CloudPreviewLinkProps) {
  const { open } = useCloudPreviewLinks();
  // Also serves `onAuxClick`, because a middle click fires no `click` event. `open` gets the link
  // as written, not `url`.
  const onClick = (event: MouseEvent) => handleLinkClick(event, () => open(link));
  return (
    <a
      className={classNames('markdown-link markdown-link--external', className)}
      href={url}
      title={url}
      onClick={onClick}
      onAuxClick={onClick}
    >
      {children}
    </a>
  );
}
