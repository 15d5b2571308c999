import { type ReactNode, useState } from 'react';
import './collapse-region.css';

interface CollapseRegionProps {
  open: boolean;
  children: ReactNode;
}

/** Renders its content when it is first opened. The content stays mounted afterwards, so that it keeps its state. */
export function CollapseRegion({ open, children }: CollapseRegionProps) {
  const [wasOpened, setWasOpened] = useState(open);
  if (open && !wasOpened) setWasOpened(true);
  return (
    <div className="collapse-region" data-open={open} inert={!open} aria-hidden={!open}>
      <div className="collapse-region__content">{wasOpened && children}</div>
    </div>
  );
}
