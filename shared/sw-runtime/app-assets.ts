/** What a release build writes down for the workers of the service's apps. */
export interface AssetRecord {
  /** Twenty hexadecimal digits, as in every static address of the release. */
  version: string;
  apps: Record<string, AppRecord | undefined>;
  /** The first digits of the SHA-256 of files as they are served, by path. */
  digests?: Record<string, string>;
}

export interface AppRecord {
  /** Path of the start page. */
  shell: string;
  required: string[];
  optional: string[];
  iconVersions?: Record<string, string>;
}

export interface AppAssets extends AppRecord {
  app: string;
  version: string;
  digests: Record<string, string>;
  /** How many files the app's cache may hold. */
  entries: number;
}

/** What an app's cache may hold. */
export const BYTES = {asset: 2 * 1024 * 1024, together: 12 * 1024 * 1024};

const LIMITS = {required: 74, optional: 18, together: 91};
const DRIVER_LIMITS = {required: 68, optional: 18, together: 80};

/** The largest lists that the app's worker accepts. */
export const limitsOf = (app: string) => (app === 'driver' ? DRIVER_LIMITS : LIMITS);

/** The app's part of the record, or a failure that keeps the browser from taking the worker. */
export function readAssets(record: AssetRecord | undefined, app: string, origin: string): AppAssets {
  const own = record?.apps?.[app];
  const lists = [own?.required, own?.optional];
  if (!record || !own || !lists.every(Array.isArray) || !/^[0-9a-f]{20}$/.test(record.version)) {
    throw new Error('Invalid PWA asset manifest');
  }
  const {required, optional, shell} = own;
  const limits = limitsOf(app);
  if (
    ![...required, ...optional].every(path => isSafe(path, origin)) ||
    required.length > limits.required ||
    optional.length > limits.optional ||
    required.length + optional.length > limits.together ||
    !required.includes(shell)
  ) {
    throw new Error('Unsafe PWA assets');
  }
  return {...own, app, version: record.version, digests: record.digests ?? {}, entries: limits.together};
}

/** A file of this origin under its one proper name; never an answer of the service. */
function isSafe(path: unknown, origin: string): boolean {
  if (typeof path !== 'string' || !/^\/(?!\/)[^?#]*$/.test(path) || /^\/api(\/|$)/.test(path)) return false;
  return new URL(path, origin).href === origin + path;
}
