import { Emitter } from '../emitter';
import type { ShellDisplays } from '../system';

export interface SystemDisplays extends ShellDisplays {
  /** The page of a window knows the scale that it is drawn with. */
  learnScaleFactor(scale: number): void;
}

class ReportedDisplays extends Emitter<{ changed: [] }> implements SystemDisplays {
  private scale = 1;

  scaleFactor = () => this.scale;

  learnScaleFactor(scale: number): void {
    if (scale === this.scale || !(scale > 0)) return;
    this.scale = scale;
    this.emit('changed');
  }
}

export const createDisplays = (): SystemDisplays => new ReportedDisplays();
