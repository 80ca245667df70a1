import {tellOfSlowAnswers} from '../../passenger/active/map-data/slow-answers.ts';

/* Stands in one file before the renderer's packaged worker, which the build leaves as it is. */

tellOfSlowAnswers(self as never);
