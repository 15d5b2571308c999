import { type ReactNode, useRef, useState } from 'react';
import { useExpandForSearch } from '../use-expand-for-search';
import './collapse-region.css';

interface CollapseRegionProps {
  open: boolean;
  /** Called to open the region, because a search has found text in it. */
  onReveal?(): void;
  children: ReactNode;
}

/** Renders its content when it is first opened. The content stays mounted afterwards, so that it keeps its state. */
export function CollapseRegion({ open, onReveal, children }: CollapseRegionProps) {
  const region = useRef<HTMLDivElement>(null);
  const [wasOpened, setWasOpened] = useState(open);
  if (open && !wasOpened) setWasOpened(true);
  useExpandForSearch(region, onReveal);
  return (
    <div
      ref={region}
      className="collapse-region"
      data-open={open}
      inert={!open}
      aria-hidden={!open}
    >
      <div className="collapse-region__content">{wasOpened && children}</div>
    </div>
  );
}
