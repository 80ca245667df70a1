import {publish} from '../page-scope.ts';
import {MAX_FRAME_BYTES, parseFrame} from './frame.ts';
import {createStreamDecoder} from './stream-decoder.ts';

/** Reads what a TA100 taximeter sends over Bluetooth. */
export const TA100Protocol = {parseFrame, createStreamDecoder, MAX_FRAME_BYTES};

publish({TA100Protocol});

declare global {
  interface PageNames {
    TA100Protocol: typeof TA100Protocol;
  }
}
