import {amount, clock, clockOrEmpty, decimal, integer, NO_CLOCK, refuse, waiting} from './fields.ts';

export const MAX_FRAME_BYTES = 1024;
export const [STX, ETX, EOT, ENQ] = [0x01, 0x03, 0x04, 0x05];

/** What the taximeter showed when it sent a frame. Amounts are hundredths of its currency. */
export interface TaximeterReport {
  protocol: 'eliatax-ta100-m3-ble-1.1' | 'eliatax-ta100-m3-report-v2-observed';
  integrity: 'checksum_unverified';
  appliance_clock: string;
  /** 0 while the meter is free. */
  course_status: number;
  tariff_number: number;
  displayed_amount_minor: number;
  course_number: number;
  appliance_driver_number: number;
  payment_type: 'cash' | 'card' | 'voucher';
  paid_distance_m: number;
  paid_wait_seconds: number;
  course_started_clock: string | null;
  course_ended_clock: string | null;
  driver_distance_m: number;
  start_tariff_number: number;
  start_amount_minor: number;
  addon_tariff_number: number;
  addon_amount_minor: number;
  last_voucher_number?: number;
  opaque_extension_hex?: string;
  checksum_hex: string;
  currency: null;
  clock_timezone: null;
  source: 'bound_browser_ble_notification';
  authoritative: false;
  association: 'unmatched';
}

export type Bytes = Uint8Array | ArrayBuffer | ArrayBufferView;

export function bytesOf(given: unknown): Uint8Array {
  if (given instanceof Uint8Array) return given;
  if (ArrayBuffer.isView(given)) return new Uint8Array(given.buffer, given.byteOffset, given.byteLength);
  return given instanceof ArrayBuffer ? new Uint8Array(given) : refuse();
}

/** The first bytes of either layout. */
export const startsAt = (bytes: Uint8Array, at: number) =>
  bytes[at] === STX && (bytes[at + 1] ?? 0) >= 0x20 && bytes[at + 2] === 0x20 && bytes[at + 3] === 0x96;

export const isLegacyAt = (bytes: Uint8Array, at: number) => startsAt(bytes, at) && bytes[at + 1] === 0x96;

/** The whole length that the second byte of the newer layout announces. */
export const announcedLength = (frame: Uint8Array) => (frame[1] ?? 0) - 26;

const isReport = (frame: Uint8Array) =>
  startsAt(frame, 0) &&
  frame.length >= 17 &&
  frame.at(-13) === EOT &&
  frame.at(-6) === ENQ &&
  announcedLength(frame) === frame.length;

const hex = (bytes: Uint8Array) => Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('');

/** A ride that has ended has its time. */
const endClock = (text: string, status: number) => (text === NO_CLOCK && status !== 3 ? null : clock(text));

/**
 * One whole frame, in the layout of the meter's protocol 1.1 or the one that meters in cars were seen to send. The
 * checksum is passed on, not verified: nobody has said how it is made.
 */
export function parseFrame(given: Bytes): TaximeterReport {
  const frame = bytesOf(given);
  const newer = isReport(frame);
  if (frame.length < 15 || frame.length > MAX_FRAME_BYTES || frame.at(-1) !== ETX) refuse();
  if (!newer && !isLegacyAt(frame, 0)) refuse();

  const payload = frame.subarray(4, newer ? -13 : -5);
  if (payload.some(byte => byte < 0x20 || byte > 0x7e)) refuse();
  const fields = String.fromCharCode(...payload).split(',');
  if (fields.length !== (newer ? 18 : 17) || fields[0] !== 'C') refuse();
  const field = (index: number) => fields[index] ?? refuse();

  const status = integer(field(2), 0, 3);
  const free = newer && status === 0; // only then a newer meter has no start to tell of
  return {
    protocol: newer ? 'eliatax-ta100-m3-report-v2-observed' : 'eliatax-ta100-m3-ble-1.1',
    integrity: 'checksum_unverified',
    appliance_clock: clock(field(1)),
    course_status: status,
    tariff_number: integer(field(3), 1, 24),
    displayed_amount_minor: amount(field(4)),
    course_number: integer(field(5), 0, 2 ** 31 - 1),
    appliance_driver_number: integer(field(6), 0, 9999),
    payment_type: (['cash', 'card', 'voucher'] as const)[integer(field(7), 0, 2)] ?? refuse(),
    paid_distance_m: decimal(field(8), 3, 9_600_000_000),
    paid_wait_seconds: waiting(field(9)),
    course_started_clock: free && field(10) === NO_CLOCK ? null : clockOrEmpty(field(10)),
    course_ended_clock: newer ? endClock(field(11), status) : clockOrEmpty(field(11)),
    driver_distance_m: decimal(field(12), 3, 2 ** 40 - 1),
    start_tariff_number: integer(field(13), 0, 9999),
    start_amount_minor: amount(field(14)),
    addon_tariff_number: integer(field(15), 0, 9999),
    addon_amount_minor: amount(field(16)),
    ...(newer && {
      last_voucher_number: integer(field(17), 0, 9_999_999_999),
      opaque_extension_hex: hex(frame.subarray(-12, -6)),
    }),
    checksum_hex: hex(frame.subarray(-5, -1)),
    currency: null,
    clock_timezone: null,
    source: 'bound_browser_ble_notification',
    authoritative: false,
    association: 'unmatched',
  };
}
