import {publish} from '../page-scope.ts';
import {create} from './client.ts';
import type {NativeRideUpdatesBridge} from './lease.ts';

const NativeRideUpdatesClient = {create};
publish({NativeRideUpdatesClient});

declare global {
  interface PageNames {
    NativeRideUpdatesClient: typeof NativeRideUpdatesClient;
    /** From the shell, which may install it at any time. */
    OstrelNativeRideUpdates: NativeRideUpdatesBridge;
  }
}
