/*
 * Starts the passenger's service worker: checks its revision, loads two shared scripts under it,
 * then installs.
 */
import {page} from '../../shared/page-scope.ts';

const {search} = location;
if (search && !/^\?v=[0-9a-f]{20}$/.test(search)) throw new Error('Invalid worker asset revision');

importScripts(`/shared/pwa-assets.js${search}`, `/shared/sw-runtime.js${search}`);
page.installOstrelPwa?.('passenger');
