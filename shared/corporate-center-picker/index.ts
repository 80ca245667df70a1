import {publish} from '../page-scope.ts';
import {mountCorporateCenterPicker} from './corporate-center-picker.ts';

publish({mountCorporateCenterPicker});
