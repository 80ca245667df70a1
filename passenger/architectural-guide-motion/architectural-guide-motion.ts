/** Where everything in the guide's little street stands and how it moves: plain numbers, nothing that draws. */
export {createGuideClock} from './guide-clock.ts';
export {architecturalGuideLayout, type GuideLayout, guideBuildingRoadClearance} from './guide-layout.ts';
export {architecturalGuidePose, GUIDE_DRIVE_DURATION, type GuidePose, guideCameraForAspect} from './guide-pose.ts';
export {
  createGuideWheelMotion,
  GUIDE_REAR_AXLE_OFFSET,
  GUIDE_ROUTE_AHEAD,
  GUIDE_ROUTE_LENGTH,
  guideRoadPose,
  guideRoadSamples,
  type RoadSample,
} from './guide-road.ts';
