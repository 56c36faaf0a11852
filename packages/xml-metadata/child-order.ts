/** In which order the children of one kind of element are written. */
export interface ChildOrder {
  /** Children go by ascending rank; where ranks are equal, by name. */
  rank(child: string, holdsElements: boolean): number
  /** Whether the child is in the table, or only placed by the rule. */
  has(child: string): boolean
}

/** The order for an element, by its `i:type` or else its tag; undefined for a kind that the table lacks. */
export function childOrder(tag: string, type?: string): ChildOrder | undefined {
  const family = tag === 'FormControl' || tag === 'MenuElement' ? `Ax${tag}` : tag
  return (type !== undefined && orders.get(type)) || orders.get(family)
}

/** The rule for elements that the table lacks: name, code, simple properties, lists. */
export const generalOrder = readOrder('Name SourceCode * |')

/** A child by its tag, and whether it holds elements itself: then it is no simple property. */
export interface PlacedChild {
  tag: string
  holdsElements: boolean
}

/** The index among the present children before which a new one belongs. */
export function childPlace(order: ChildOrder, present: PlacedChild[], child: PlacedChild): number {
  const rankOf = ({ tag, holdsElements }: PlacedChild) => order.rank(tag, holdsElements)
  const rank = rankOf(child)
  let place = 0
  for (const [index, other] of present.entries()) {
    if (order.has(other.tag) && rankOf(other) < rank) place = index + 1
  }
  // Children that the table lacks are ranked by the rule, unless the file has them before one of a lower rank:
  // then they belong to an earlier run than the rule thinks, and the alphabet decides.
  const following = present.slice(place).find(({ tag }) => order.has(tag))
  const limit = following ? rankOf(following) : Number.POSITIVE_INFINITY
  let last = ''
  for (; place < present.length; place++) {
    const other = present[place]!
    const isSameRun = rankOf(other) === rank || rankOf(other) > limit
    const isBefore = isSameRun ? other.tag < child.tag && other.tag >= last : rankOf(other) < rank
    if (order.has(other.tag) || !isBefore) break
    last = other.tag
  }
  return place
}

function readOrder(text: string): ChildOrder {
  const [head, own, lists] = text.split(/[*|]/).map((run) => run.split(' ').filter(Boolean))
  const ranks = new Map([...head!, ...own!, ...(lists ?? [])].map((child, rank) => [child, rank]))
  return {
    has: (child) => ranks.has(child),
    rank(child, holdsElements) {
      const known = ranks.get(child)
      if (known !== undefined) return known
      const isList = lists !== undefined && holdsElements
      const [run, start] = isList ? [lists, head!.length + own!.length] : [own!, head!.length]
      const next = run.findIndex((other) => other > child)
      // Between two known children, and there the simple properties first.
      return start + (next < 0 ? run.length : next) - (isList ? 0.4 : 0.6)
    },
  }
}

const CONTROL =
  'Name AlignControl AllowEdit AutoDeclaration ConfigurationKey CountryRegionCodes DataRelationPath ' +
  'ElementPosition EnableFormRef Enabled ExtendedStyle FilterExpression Height HeightMode HelpText ' +
  'HyperLinkMenuItem Left LeftMode NeededPermission Pattern PatternVersion PreviewPartRef Skip Top TopMode ' +
  'Type VerticalSpacing VerticalSpacingMode Visible Width WidthMode FormControlExtension'
const CONTAINER =
  `${CONTROL} Controls AlignChild AlignChildren AllowUserSetup ArrangeMethod ArrangeWhen BackgroundColor ` +
  'Columns ColumnsMode Columnspace ColumnspaceMode'
const TABLE_FIELD =
  'Name AllowEdit AllowEditOnCreate AssetClassification ConfigurationKey ExtendedDataType HelpText ' +
  'IgnoreEDTRelation IsManuallyUpdated IsObsolete IsSystemGenerated Label Mandatory MinReadAccess'
const EDT =
  'Name ButtonImage ConfigurationKey Extends HelpText Label ReferenceTable ArrayElements Relations TableReferences'
const ENUM_VALUE = 'Name * ConfigurationKey Label Value'
const MENU_ITEM =
  'Name * AllowRootNavigation ConfigurationKey DisabledResource EnumParameter EnumTypeParameter HelpText Label ' +
  'LinkedPermissionObject LinkedPermissionObjectChild LinkedPermissionType MaintainUserLicense MultiSelect ' +
  'NeedsRecord NormalResource Object ObjectType OperationalDomain Parameters Query SubscriberAccessLevel ' +
  'ViewUserLicense'
const DATA_SOURCE = 'Name DynamicFields IsReadOnly Table DataSources DerivedDataSources Fields Ranges'
const DESIGN =
  '* AlwaysOnTop Caption ColumnSpace ColumnSpaceMode DataSource DefaultAction DialogSize HeightMode HideIfEmpty ' +
  'HideToolbar Pattern PatternVersion Scrollbars SetCompany ShowDeleteButton ShowNewButton StatusBarStyle Style ' +
  'TitleDataSource UseCaptionFromMenuItem ViewEditMode Width WidthMode WindowType | Controls'
const ALPHABETICAL = '*'

/**
 * The platform reads the children of an element in one fixed order and skips one that comes too late,
 * without a word: a label written behind the value of an enum value is lost.
 *
 * The key is the `i:type` or the tag. A property that isn't listed goes by the alphabet among those behind
 * the "*", a list among those behind the "|". In doubt that is rather too late than too early, since an
 * early child makes the platform skip all that it expected before it. In three kinds real files have another
 * order than the general rule (`StringSize` before `Visible`, for one), and that holds.
 */
const CHILDREN: Record<string, string> = {
  AxClass: 'Name SourceCode *',
  AxDataEntityView:
    'Name SourceCode ConfigurationKey FormRef Label SubscriberAccessLevel * DataManagementEnabled ' +
    'DataManagementStagingTable EntityCategory IsPublic IsReadOnly PrimaryCompanyContext PrimaryKey ' +
    'PublicCollectionName PublicEntityName SupportsSetBasedSqlOperations | DeleteActions FieldGroups Fields Keys ' +
    'Mappings Ranges Relations StateMachines ViewMetadata',
  AxDataEntityViewKey: 'Name * | Fields',
  AxDataEntityViewMappedField: 'Name * AccessModifier AllowEdit AllowEditOnCreate DataField DataSource',

  AxEdt: `${EDT} *`,
  AxEdtArrayElement: 'Name * Index Label | Relations TableReferences',
  AxEdtEnum: `${EDT} * EnumType`,
  AxEdtExtension: 'Name * | ArrayElements PropertyModifications',
  AxEdtInt: `${EDT} * AllowNegative`,
  AxEdtString: `${EDT} * ChangeCase StringSize`,
  AxEdtTableReference: '* RelatedField Table',

  AxEnum: 'Name * ConfigurationKey Help Label UseEnumValue | EnumValues IsExtensible',
  AxEnumElement: ENUM_VALUE,
  AxEnumExtension: 'Name * | EnumValues PropertyModifications ValueModifications',
  AxEnumValue: ENUM_VALUE,

  AxExtensionModification: 'Name * | PropertyModifications',
  AxPropertyModification: 'Name * Value',

  AxForm: 'Name SourceCode * | DataSources Design Parts',
  AxFormDataSource:
    'Name Table Fields ReferencedDataSources JoinSource LinkType AllowCheck MaxRecordsToLoad OnlyFetchActive * ' +
    'AllowCreate AllowDelete AllowEdit Index InsertAtEnd InsertIfEmpty StartPosition | DataSourceLinks ' +
    'DerivedDataSources',
  AxFormDataSourceField: '* AllowEdit DataField Visible',
  AxFormDesign: DESIGN,
  AxFormExtension:
    'Name * | ControlModifications Controls DataSourceModifications DataSourceReferences DataSources Parts ' +
    'PropertyModifications',
  AxFormExtensionControl: 'Name * FormControl Parent PositionType PreviousSibling',
  AxFormExtensionPartReference: 'Name * FormPartReference',
  AxFormReferencedDataSource: 'Name Table Fields ReferencedDataSources JoinSource LinkType * JoinRelation',
  Design: DESIGN,

  AxFormControl: `${CONTAINER} *`,
  AxFormActionPaneControl: `${CONTAINER} * DataSource Style`,
  AxFormActionPaneTabControl: `${CONTAINER} * Caption DataSource`,
  AxFormButtonControl:
    `${CONTROL} * AutoRefreshData BackStyle Border ButtonDisplay MultiSelect NeedsRecord NormalImage Text ` +
    'ToggleButton',
  AxFormButtonGroupControl:
    `${CONTROL} Controls AlignChild AlignChildren AllowUserSetup ArrangeMethod * Caption Columns DataSource ` +
    'FrameType Style',
  AxFormCheckBoxControl: `${CONTROL} * BackgroundColor DataField DataSource Label`,
  AxFormComboBoxControl: `${CONTROL} * ComboType DataField DataMethod DataSource EnumType Label LabelAlignment ViewEditMode | Items`,
  AxFormCommandButtonControl: `${CONTROL} * ButtonDisplay Command DefaultButton MultiSelect NeedsRecord NormalImage Primary SaveRecord Text`,
  AxFormDateControl: `${CONTROL} * DataField DataSource Label`,
  AxFormDateTimeControl: `${CONTROL} * DataField DataSource ExtendedDataType Label`,
  AxFormGridControl:
    `${CONTAINER} * AlternateRowShading DataGroup DataSource DefaultAction GridLinesStyle HighlightActive ` +
    'MultiSelect ShowRowLabels Style VisibleRows VisibleRowsMode',
  AxFormGroupControl:
    `${CONTAINER} * Breakable Caption DataGroup DataSource FrameOptionButton FrameType HideIfEmpty OptionValue ` +
    'Style ViewEditMode',
  AxFormInt64Control: `${CONTROL} * DataField DataSource Label`,
  AxFormIntegerControl: `${CONTROL} * AllowNegative DataField DataSource Label Value`,
  AxFormListBoxControl: `${CONTROL} * | Items`,
  AxFormMenuFunctionButtonControl:
    `${CONTROL} * AutoRefreshData ButtonDisplay DataSource MenuItemName MenuItemType MultiSelect NeedsRecord ` +
    'SaveRecord Style Text',
  AxFormRealControl: `${CONTROL} * DataField DataMethod DataSource NoOfDecimals`,
  AxFormReferenceGroupControl: `${CONTAINER} * DataSource ReferenceField`,
  AxFormStaticTextControl: `${CONTROL} * Style Text`,
  AxFormStringControl:
    `${CONTROL} * Border CacheDataMethod DataField DataMethod DataSource DisplayHeight DisplayHeightMode ` +
    'DisplayLength DisplayLengthMode ExtendedDataType Label LabelAlignment LabelPosition LookupButton Mandatory ' +
    'MultiLine PasswordStyle ShowLabel ViewEditMode',
  AxFormTabControl: `${CONTAINER} * DataSource Style`,
  AxFormTabPageControl: `${CONTAINER} * Caption DataSource FastTabExpanded Scrollbars Style`,
  AxFormControlExtensionComponentComposite: 'Name * | ExtensionComponents',
  AxFormControlExtensionProperty: 'Name * Type TypeName Value',
  FormControlExtension: 'Name * | ExtensionComponents ExtensionProperties',
  FormPartReference: 'Name * DataSource MenuItemName',

  AxLabelFile: 'Name * LabelContentFileName LabelFileId Language RelativeUriInModelStore',
  AxReference: 'Name AssemblyName AssemblyDisplayName * PublicKeyToken Version',
  AxResource: 'Name * FileName RelativeUriInModelStore TypeOfResource',

  AxMenu: 'Name * Label | Elements',
  AxMenuElement: 'Name * Label | Elements',
  AxMenuElementMenuItem: 'Name * MenuItemName MenuItemType',
  AxMenuElementMenuReference: 'Name * MenuName',
  AxMenuExtension: 'Name * | Customizations Elements MenuElementModifications PropertyModifications',
  AxMenuExtensionElement: '* Parent PositionType | MenuElement',
  AxMenuItemAction: MENU_ITEM,
  AxMenuItemDisplay: MENU_ITEM,
  AxMenuItemOutput: MENU_ITEM,
  AxTile: 'Name * Label MenuItemName NormalImage Query Size TileDisplay Type',

  AxModelInfo: ALPHABETICAL,

  AxQuery: 'Name SourceCode * Literals | DataSources',
  AxQuerySimpleDataSourceField: 'Name * Field',
  AxQuerySimpleDataSourceRange: 'Name * Field Status Value',
  AxQuerySimpleDataSourceRelation: 'Name * Field JoinDataSource JoinRelationName RelatedField',
  AxQuerySimpleEmbeddedDataSource: `${DATA_SOURCE} * FetchMode JoinMode | Relations`,
  AxQuerySimpleGroupByField: 'Name * DataSource Field',
  AxQuerySimpleRootDataSource: `${DATA_SOURCE} * | GroupBy Having OrderBy`,
  ViewMetadata: 'Name SourceCode * | DataSources',

  AxReport: 'Name * | DataMethods DataSets DefaultParameterGroup Designs EmbeddedImages',
  AxReportDataSet: 'Name * DataSourceType DynamicFilters Query | FieldGroups Fields Parameters',
  AxReportDataSetField:
    'Name * Alias Caption DataType DisableAutoCreateInDataRegion DisplayWidth UserDefined',
  AxReportDataSetParameter: 'Name * Alias DataType Parameter',
  AxReportParameter: 'Name * AllowBlank DataType Nullable PromptString UserVisibility | DefaultValue Values',
  AxReportPrecisionDesign: 'Name * Text | DisableIndividualTransformation',
  DefaultParameterGroup: 'Name * | ReportParameterBases',

  AxSecurityDataEntityPermission: 'Grant Name * | Fields Methods',
  AxSecurityDataEntityReference: 'Grant Name * | Fields',
  AxSecurityDuty: 'Name * Description Label | Privileges',
  AxSecurityDutyExtension: 'Name * | Privileges PropertyModifications',
  AxSecurityEntryPointReference:
    'Name * Grant GrantCurrentData ObjectChildName ObjectName ObjectType | Forms',
  AxSecurityEntryPointReferenceForm: 'Name * | Controls DataSources',
  AxSecurityPrivilege:
    'Name * Description Label | DataEntityPermissions DirectAccessPermissions EntryPoints FormControlOverrides',
  AxSecurityRole: 'Name * Description Label | DirectAccessPermissions Duties Privileges SubRoles',
  Grant: ALPHABETICAL,
  GrantCurrentData: ALPHABETICAL,

  AxService: 'Name * Class Description ExternalName | ServiceOperations',
  AxServiceGroup: 'Name * AutoDeploy Description | Services',
  AxServiceGroupService: 'Name * Service',
  AxServiceOperation: 'Name * Method SubscriberAccessLevel',

  AxTable:
    'Name SourceCode ConfigurationKey DeveloperDocumentation FormRef Label SubscriberAccessLevel TableGroup ' +
    'TitleField1 TitleField2 * AllowArchival AllowChangeTracking AllowRetention AllowRowVersionChangeTracking ' +
    'AosAuthorization CacheLookup ClusteredIndex CreateRecIdIndex CreatedBy CreatedDateTime CreatedTransactionId ' +
    'ModifiedBy ModifiedDateTime Modules OccEnabled PrimaryIndex ReplacementKey SaveDataPerCompany StorageMode ' +
    'TableContents TableType | DeleteActions FieldGroups Fields FullTextIndexes Indexes Mappings Relations ' +
    'StateMachines',
  AxTableExtension:
    'Name * | FieldGroupExtensions FieldGroups FieldModifications Fields FullTextIndexes Indexes Mappings ' +
    'PropertyModifications RelationExtensions RelationModifications Relations',
  AxTableField: `${TABLE_FIELD} Visible *`,
  AxTableFieldEnum: `${TABLE_FIELD} Visible * EnumType`,
  AxTableFieldString: `${TABLE_FIELD} StringSize Visible *`,
  AxTableFieldGroup: 'Name * AutoPopulate IsManuallyUpdated IsSystemGenerated Label | Fields',
  AxTableFieldGroupExtension: 'Name * | Fields',
  AxTableIndex: 'Name * AllowDuplicates AlternateKey IsSystemGenerated | Fields',
  AxTableRelation:
    'Name * Cardinality EDTRelation EntityRelationshipRole IsSystemGenerated OnDelete RelatedTable ' +
    'RelatedTableCardinality RelatedTableRole RelationshipType Role UseDefaultRoleNames Validate | Constraints Index',
  AxTableRelationConstraintField: 'Name SourceEDT * Field RelatedField',
  AxTableRelationConstraintFixed: 'Name * Field Value',
  AxTableRelationConstraintRelatedFixed: 'Name * RelatedField Value ValueStr',

  AxView:
    'Name SourceCode Label SubscriberAccessLevel * Query | FieldGroups Fields Indexes Mappings Relations ' +
    'StateMachines ViewMetadata',
  AxViewFieldBound: 'Name * DataField DataSource',
  AxViewFieldComputedUtcDateTime: 'Name * Label ViewMethod',
  AxViewIndex: 'Name * | Fields',

  SourceCode: 'Declaration Methods DataSources DataControls Members *',
  Method: 'Name Source *',
  Control: 'Name Type Methods *',
  DataSource: 'Name Methods Fields *',
  Field: 'DataField Methods *',
  RuleSet: 'Name * | Rules',

  Controls: ALPHABETICAL,
  DataSources: ALPHABETICAL,
  Elements: ALPHABETICAL,
  Fields: ALPHABETICAL,
  Indexes: ALPHABETICAL,
  Relations: ALPHABETICAL,
}

const orders = new Map(Object.entries(CHILDREN).map(([kind, children]) => [kind, readOrder(children)]))
