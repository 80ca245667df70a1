/*
 * Supplies two layers for the flat map: a grid drawn on canvases from coordinates alone, and
 * street pictures fetched from a provider. For a picture Leaflet gets an empty image at once; the
 * picture is then fetched under a time limit and shown through a temporary object URL, and Leaflet
 * is told how it ended. Each such tile has its own abort controller, through which its removal
 * stops the request and silences the report.
 */
import type {Coords, DoneCallback, GridLayer, TileEvent, TileLayer} from 'leaflet';
import type {FlatMapWidget} from './flat-map-widget.ts';

export const SILENT = 'Картовият доставчик не отговаря.';

const TILE = 256; // px
const ANSWER = 8_000; // ms for one tile of the provider
const GRID = {
  ground: '#e5eae6',
  line: '#cbd4ce',
  text: '#78867d',
  step: 64, // px between two lines
};

/** An exact grid of coordinates: what the flat map shows wherever there is no picture of the streets. */
export function coordinateGrid(L: FlatMapWidget): GridLayer {
  class CoordinateGrid extends L.GridLayer {
    protected override createTile(coords: Coords): HTMLElement {
      // Tile indices become world pixels at this zoom, then degrees of the north-west corner. At
      // zoom 1, tile x 1, y 0 starts at pixel (256, 0) and is labelled 85.0511 · 0.0000.
      const corner = L.CRS.EPSG3857.pointToLatLng(L.point(coords.x * TILE, coords.y * TILE), coords.z);
      const tile = document.createElement('canvas');
      // Rounded up: a ratio of 1.5 gives a canvas of 512 px, still drawn in units of 256 after the
      // scaling.
      const sharpness = Math.ceil(devicePixelRatio || 1);
      tile.width = TILE * sharpness;
      tile.height = TILE * sharpness;
      drawGridTile(tile.getContext('2d'), sharpness, `${corner.lat.toFixed(4)} · ${corner.lng.toFixed(4)}`);
      return tile;
    }
  }
  return new CoordinateGrid({maxZoom: 22, tileSize: TILE, attribution: 'Координатна основа'});
}

function drawGridTile(canvas: CanvasRenderingContext2D | null, sharpness: number, corner: string) {
  if (!canvas) return;
  canvas.scale(sharpness, sharpness);
  canvas.fillStyle = GRID.ground;
  canvas.fillRect(0, 0, TILE, TILE);
  canvas.strokeStyle = GRID.line;
  canvas.lineWidth = 1;
  canvas.beginPath();
  for (let at = 0; at <= TILE; at += GRID.step) {
    canvas.moveTo(at, 0);
    canvas.lineTo(at, TILE);
    canvas.moveTo(0, at);
    canvas.lineTo(TILE, at);
  }
  canvas.stroke();
  canvas.fillStyle = GRID.text;
  canvas.font = '11px monospace';
  canvas.fillText(corner, 9, 19);
}

interface ProviderOptions {
  maxZoom: number;
  /** Markup of the credits. */
  attribution: string;
}

/**
 * The provider's street pictures. Each is fetched first and drawn only when the request succeeded, since a refusal
 * can arrive as a picture too.
 */
export function verifiedTiles(L: FlatMapWidget, template: string, options: ProviderOptions): TileLayer {
  const requests = new WeakMap<HTMLElement, AbortController>();

  class VerifiedTiles extends L.TileLayer {
    protected override createTile(coords: Coords, done: DoneCallback): HTMLElement {
      const tile = document.createElement('img');
      tile.alt = '';
      tile.setAttribute('role', 'presentation');
      const request = new AbortController();
      requests.set(tile, request);
      // Settles after the tile has been returned. Once aborted, the tile is no longer wanted, so
      // neither outcome is reported.
      this.draw(tile, coords, request.signal).then(
        () => request.signal.aborted || done(undefined, tile),
        failure => request.signal.aborted || done(failure, tile),
      );
      return tile;
    }

    private async draw(tile: HTMLImageElement, coords: Coords, signal: AbortSignal) {
      const picture = await fetchPicture(this.getTileUrl(coords), signal);
      if (!signal.aborted) await showPicture(tile, picture);
    }
  }

  const layer = new VerifiedTiles(template, options);
  const forget = ({tile}: TileEvent) => requests.get(tile)?.abort();
  layer.on({tileunload: forget, tileabort: forget});
  return layer;
}

async function fetchPicture(address: string, signal: AbortSignal): Promise<Blob> {
  const request = new AbortController();
  const stop = () => request.abort();
  signal.addEventListener('abort', stop, {once: true});
  let late = false;
  // The flag tells this abort from one by the caller, since both stop the same request.
  const limit = setTimeout(() => {
    late = true;
    stop();
  }, ANSWER);

  try {
    const answer = await fetch(address, {
      signal: request.signal,
      cache: 'default',
      referrerPolicy: 'strict-origin-when-cross-origin',
    });
    if (!answer.ok) throw new Error(`Картовият доставчик отказа заявка (${answer.status}).`);
    // Without the await the final block would clear the limit while the body is still arriving,
    // and a failure in the body would pass by the catch.
    return await answer.blob();
  } catch (failure) {
    if (late) throw new Error('Картовият доставчик не отговори за 8 секунди.');
    throw failure instanceof TypeError ? new Error(SILENT) : failure; // the browser's own words are for engineers
  } finally {
    clearTimeout(limit);
    signal.removeEventListener('abort', stop);
  }
}

/**
 * The URL is revoked after load or error alike: sooner, the image could lose its source; not at
 * all, the picture would stay in memory.
 */
function showPicture(tile: HTMLImageElement, picture: Blob): Promise<void> {
  const address = URL.createObjectURL(picture);
  return new Promise<void>((resolve, reject) => {
    tile.addEventListener('load', () => resolve(), {once: true});
    tile.addEventListener('error', () => reject(new Error('Невалидно изображение на картата.')), {once: true});
    tile.src = address;
  }).finally(() => URL.revokeObjectURL(address));
}
