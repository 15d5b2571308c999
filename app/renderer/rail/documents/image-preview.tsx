import { useEffect, useState } from 'react';
import { Button, observeSize, useWheelZoom } from '../../kit';

const MARGIN = 16;
const MIN_ZOOM = 0.25;
const MAX_ZOOM = 8;

export interface PixelSize {
  width: number;
  height: number;
}

/**
 * Calculates the size of an image and of the scrollable area around it. Without zoom, a large image is reduced to fit
 * the viewport, but a small one isn't enlarged.
 */
export function calculateImageLayout(viewport: PixelSize, imageSize: PixelSize, zoom: number) {
  const availableWidth = Math.max(1, viewport.width - 2 * MARGIN);
  const availableHeight = Math.max(1, viewport.height - 2 * MARGIN);
  const scaleToFit = Math.min(
    1,
    availableWidth / imageSize.width,
    availableHeight / imageSize.height,
  );
  const image = {
    width: imageSize.width * scaleToFit * zoom,
    height: imageSize.height * scaleToFit * zoom,
  };
  const margins = 2 * MARGIN * zoom;
  return {
    image,
    stage: {
      width: Math.max(viewport.width, image.width + margins),
      height: Math.max(viewport.height, image.height + margins),
    },
  };
}

function useInnerSize(element: HTMLElement | null): PixelSize | null {
  const [size, setSize] = useState<PixelSize | null>(null);
  useEffect(() => {
    if (!element) return;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = element;
      if (width > 0 && height > 0) setSize({ width, height });
    };
    measure();
    return observeSize([element], measure);
  }, [element]);
  return size;
}

interface ImagePreviewProps {
  url: string;
  name: string;
  onError(): void;
}

/** An image that can be zoomed with buttons, or with the mouse wheel while Control is held. */
export function ImagePreview({ url, name, onError }: ImagePreviewProps) {
  const { zoom, zoomIn, zoomOut, resetZoom, viewport, viewportRef } = useWheelZoom(name);
  const size = useInnerSize(viewport);
  const [natural, setNatural] = useState<PixelSize | null>(null);
  const layout = size && natural && calculateImageLayout(size, natural, zoom);
  return (
    <div className="image-preview">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
      <div role="group" aria-label="Image zoom controls" className="image-preview__zoom">
        <Button
          variant="ghost"
          size="icon-xs"
          title="Zoom out"
          aria-label="Zoom image out"
          disabled={zoom <= MIN_ZOOM}
          onClick={zoomOut}
        >
          −
        </Button>
        <Button
          variant="ghost"
          size="xs"
          title="Reset to fit"
          aria-label="Reset image zoom to fit"
          disabled={zoom === 1}
          onClick={resetZoom}
        >
          {zoom === 1 ? 'Fit' : `${Math.round(zoom * 100)}%`}
        </Button>
        <Button
          variant="ghost"
          size="icon-xs"
          title="Zoom in"
          aria-label="Zoom image in"
          disabled={zoom >= MAX_ZOOM}
          onClick={zoomIn}
        >
          +
        </Button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: allows scrolling with the keyboard */}
      <section ref={viewportRef} className="image-preview__viewport" aria-label={name} tabIndex={0}>
        <div className="image-preview__stage" style={layout?.stage}>
          <img
            src={url}
            alt={name}
            draggable={false}
            style={layout ? layout.image : { visibility: 'hidden' }}
            onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
              // Uses a default size, because an SVG image may have no size of its own.
              setNatural({ width: naturalWidth || 300, height: naturalHeight || 150 })
            }
            onError={onError}
          />
        </div>
      </section>
    </div>
  );
}
