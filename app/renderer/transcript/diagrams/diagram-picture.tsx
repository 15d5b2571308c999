import { type HTMLAttributes, type MouseEvent, useLayoutEffect, useRef } from 'react';
import { usePlatform } from '../../services/platform/platform-provider';
import { handleLinkClick } from '../handle-link-click';
import { parseDiagramSvg } from './diagram-svg';

/** Shows a rendered diagram. Links in it open outside the window. */
export function DiagramPicture({
  svg,
  ...attributes
}: { svg: string } & HTMLAttributes<HTMLElement>) {
  const host = useRef<HTMLDivElement>(null);
  const { openExternal } = usePlatform();
  useLayoutEffect(() => {
    const picture = parseDiagramSvg(svg);
    const newContent = picture ? [picture.svg] : [];
    host.current?.replaceChildren(...newContent);
  }, [svg]);

  const openLink = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a') : null;
    if (link) handleLinkClick(event, () => openExternal(link.getAttribute('href') ?? ''));
  };
  // biome-ignore lint/a11y: the links inside can be focused, and pressing Enter on them causes a click
  return <div ref={host} onClick={openLink} onAuxClick={openLink} {...attributes} />;
}
